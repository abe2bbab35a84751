function page(title: string, body: string): string {
  return `<!doctype html><html lang="en"><meta charset="utf-8"><title>${title}</title>
    <style>body { font: 16px system-ui; max-width: 50em; margin: 2em auto } td, th { padding: 2px 12px }</style>
    <h1>${title}</h1>${body}</html>`;
}

export const HOME_PAGE = (host: string) =>
  page(
    `Welcome to ${host}`,
    ['form', 'sign-in', 'account', 'windows', 'orders', 'report.csv']
      .map((path) => `<p><a href="/${path}">${path}</a></p>`)
      .join(''),
  );

export const FORM_PAGE = page(
  'Say hello',
  `<label>Your name <input name="name"></label>
    <button type="button" onclick="
      document.querySelector('output').textContent = 'Hello, ' + document.querySelector('input').value
    ">Greet</button> <output></output>`,
);

export const SIGN_IN_PAGE = page(
  'Sign in',
  `<form method="post">
    <p><label>Name <input name="name" autocomplete="username"></label></p>
    <p><label>Password <input name="password" type="password"></label></p>
    <button>Sign in</button>
  </form>`,
);

export const ACCOUNT_PAGE = (name: string | undefined) =>
  page(
    'Account',
    name
      ? `<p>Signed in as ${name.replace(/[<&]/g, '')}</p>
        <button type="button" onclick="
          if (confirm('Delete the account?')) document.querySelector('p').textContent = 'Deleted'
        ">Delete</button>`
      : '<p>Nobody is signed in</p>',
  );

/** What leads to another window, program or file, or asks a person. */
export const NEW_WINDOWS_PAGE = page(
  'New windows',
  `<p><a href="/form" target="_blank">In a new tab</a>
    <button type="button" onclick="window.open('/form', '', 'width=400')">In a new window</button></p>
    <p><a href="/report.pdf">As a file</a> <a href="mailto:ann@shop.test">By mail</a>
    <button type="button" onclick="this.textContent = confirm('Really?')">Ask</button></p>`,
);

export const SLOW_PAGE = page(
  'Unfinished',
  `<img src="/slow?seconds=600" alt=""><script>
    const to = new URLSearchParams(location.search).get('to');
    if (to) location = to;
  </script>`,
);

const order = (number: number) =>
  `<tr><td>${number}</td><td>${number % 2 ? 'Tea | green' : 'Coffee'}</td><td>${number * 3}</td></tr>`;

/** A table with two rows of headings, the first over two columns. */
export const ORDERS_PAGE = page(
  'Orders',
  `<table><caption>Orders of May</caption>
    <thead><tr><th rowspan="2">Number</th><th colspan="2">Goods</th></tr>
      <tr><th>Kind</th><th>Price</th></tr></thead>
    <tbody>${Array.from({ length: 120 }, (_, index) => order(index + 1)).join('')}</tbody></table>`,
);

/** Each with a name of its own, 80 characters long. */
export const BUTTONS_PAGE = (count: number) =>
  page(
    'Buttons',
    Array.from(
      { length: count },
      (_, index) => `<button type="button">${`Button ${index + 1} `.padEnd(80, '-')}</button>`,
    ).join(''),
  );
