import type { Language } from '../../src/common/language.ts';

const STYLE = `
  :root { color-scheme: light dark }
  body {
    max-width: 50em; margin: 2.5em auto; padding: 0 1.5em;
    font: 16px/1.6 system-ui, "Noto Sans", "Noto Sans CJK SC", sans-serif;
    color: light-dark(#20302c, #e9efec); background: light-dark(#fdfdfb, #17201d);
  }
  h1 { font-size: 1.7em; font-weight: 600 }
  a { color: light-dark(#0b6a58, #8fd8c5) }
  table { border-collapse: collapse }
  caption { padding: 0 12px 8px; text-align: start; opacity: 0.7 }
  td, th { padding: 6px 12px; text-align: start; border-bottom: 1px solid light-dark(#dfe5e2, #33413c) }
`;

function page(title: string, body: string): string {
  return `<!doctype html><html lang="en"><meta charset="utf-8"><title>${title}</title>
    <style>${STYLE}</style>
    <h1>${title}</h1>${body}</html>`;
}

export const HOME_PAGE = (host: string) =>
  page(
    `Welcome to ${host}`,
    ['form', 'sign-in', 'account', 'windows', 'orders', 'ferries', 'report.csv']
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
      : '<p>No user is signed in</p>',
  );

/** Page with a link that opens another one in a frame. */
export const FRAME_PAGE = page(
  'Reports',
  '<a href="/saved" target="report">Save</a> <iframe name="report"></iframe>',
);

/** Shows a message, and then opens the next page. */
export const SAVED_PAGE = page(
  'Saved',
  "<script>alert('Saved'); location = '/slow?seconds=1'</script>",
);

/** Page whose links and buttons open another window, program or file, or a dialog. */
export const NEW_WINDOWS_PAGE = page(
  'New windows',
  `<p><a href="/form" target="_blank">In a new tab</a>
    <button type="button" onclick="window.open('/form', '', 'width=400')">In a new window</button></p>
    <p><a href="/report.pdf">As a file</a> <a href="mailto:ann@shop.test">By mail</a>
    <button type="button" onclick="this.textContent = confirm('Really?')">Ask</button>
    <button type="button" onclick="Object.assign(document.createElement('input'), { type: 'file' }).click()">Attach</button>
    <a href="data:text/csv,a" download="a.csv">Export</a>
    <button type="button" onclick="window.open(window.URL.createObjectURL(new Blob(['a'], { type: 'text/html' })))">Preview</button>
    <button type="button" onclick="window.open('')">Invoice</button>
    <button type="button" onclick="print()">Print</button></p>`,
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

/** A table with two header rows, the first of which spans two columns. */
export const ORDERS_PAGE = page(
  'Orders',
  `<table><caption>Orders of May</caption>
    <thead><tr><th rowspan="2">Number</th><th colspan="2">Goods</th></tr>
      <tr><th>Kind</th><th>Price</th></tr></thead>
    <tbody>${Array.from({ length: 120 }, (_, index) => order(index + 1)).join('')}</tbody></table>`,
);

const FERRIES = {
  zh: {
    title: '港口渡轮',
    about: '四月至十月每日开航，可以免费携带自行车。',
    caption: '今日班次',
    columns: ['开船时间', '目的地', '码头'],
    places: { lighthouse: '灯塔', town: '老城', bay: '海豹湾' },
    pier: '码头',
  },
  en: {
    title: 'Harbour ferries',
    about: 'All ferries run daily from April to October. Bicycles travel free.',
    caption: 'Departures today',
    columns: ['Leaves', 'To', 'From'],
    places: { lighthouse: 'Lighthouse', town: 'Old Town', bay: 'Seal Bay' },
    pier: 'Pier',
  },
} as const;
const DEPARTURES = [
  ['08:10', 'lighthouse', 2],
  ['09:30', 'town', 1],
  ['11:45', 'lighthouse', 2],
  ['13:15', 'bay', 3],
  ['16:20', 'lighthouse', 2],
  ['18:05', 'town', 1],
] as const;

/** The page that a new user is invited to ask about. */
export function ferriesPage(language: Language): string {
  const { title, about, caption, columns, places, pier } = FERRIES[language];
  const row = (name: 'th' | 'td', cells: readonly string[]) =>
    `<tr>${cells.map((cell) => `<${name}>${cell}</${name}>`).join('')}</tr>`;
  const rows = DEPARTURES.map(([time, place, number]) =>
    row('td', [time, places[place], `${pier} ${number}`]),
  );
  return page(
    title,
    `<p>${about}</p><table><caption>${caption}</caption>
      <thead>${row('th', columns)}</thead><tbody>${rows.join('')}</tbody></table>`,
  );
}

/** Each button has its own name of 80 characters. */
export const BUTTONS_PAGE = (count: number) =>
  page(
    'Buttons',
    Array.from(
      { length: count },
      (_, index) => `<button type="button">${`Button ${index + 1} `.padEnd(80, '-')}</button>`,
    ).join(''),
  );
