#!/usr/bin/env node
// The program that the app starts in place of the system's own tools. It passes the call on to
// whoever stands in for the desktop, and answers what it is told.
const [operation, ...values] = process.argv.slice(2);
const response = await fetch(`${process.env.DESKTOP_TOOLS_ORIGIN}/${operation}`, {
  method: 'POST',
  headers: { 'content-type': 'application/json' },
  body: JSON.stringify({ values }),
});
const text = await response.text();
if (response.ok) {
  process.stdout.write(text);
} else {
  process.stderr.write(text);
  process.exitCode = 1;
}
