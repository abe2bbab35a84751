#!/usr/bin/env node
// The app starts this program in place of the system's tools. It forwards the call to the server in
// desktop.ts, and prints the response.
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
