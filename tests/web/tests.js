// Tests of the built-in site, as the body of a function in a page of its own. Gives what has failed, a line for each.

function equal(actual, expected) {
  const [found, wanted] = [actual, expected].map((value) => JSON.stringify(value));
  if (found !== wanted) throw new Error(`${found} instead of ${wanted}`);
}

// A window with one of the site's pages. Its surroundings have put what a user does and sees into it.
async function open(path) {
  const frame = document.createElement('iframe');
  frame.style.cssText = 'position: fixed; inset: 0; width: 1000px; height: 500px'; // those out of sight are slow
  frame.src = path;
  document.body.append(frame);
  await new Promise((loaded) => (frame.onload = loaded));
  return frame.contentWindow;
}

async function reload(page) {
  const frame = page.frameElement;
  page.location.reload();
  await new Promise((loaded) => (frame.onload = loaded));
}

const tests = {
  async 'Markdown becomes elements, never markup'() {
    const { renderMarkdown } = await import('/_nuxt/markdown.js');
    const cases = [
      [
        'a **b *c*** _d_ ~~e~~ `f` ``g`h`` snake_case_name \\*i\\*',
        '<p>a <strong>b <em>c</em></strong> <em>d</em> <s>e</s> <code>f</code> <code>g`h</code> ' +
          'snake_case_name *i*</p>',
      ],
      [
        '<img src=x onerror=alert()> [x](javascript:alert())',
        '<p>&lt;img src=x onerror=alert()&gt; [x](javascript:alert())</p>',
      ],
      [
        'See https://a.org/Pelora_(sea), [b](https://a.org/c_(d)) or [e](/documents/7).',
        '<p>See <a href="https://a.org/Pelora_(sea)" target="_blank">a.org/Pelora_(sea)</a>, ' +
          '<a href="https://a.org/c_(d)" target="_blank">b</a> or <a href="/documents/7">e</a>.</p>',
      ],
      [
        '- a\n  - b\n- [ ] c\n\n3) d',
        '<ul><li>a<ul><li>b</li></ul></li><li><input type="checkbox" disabled=""> c</li></ul>' +
          '<ol start="3"><li>d</li></ol>',
      ],
      ['````\n```\n````\n> a  \n> b', '<pre><code>```</code></pre><blockquote><p>a<br>b</p></blockquote>'],
      [
        '| a | b |\n| --- | --- |\n| c\\|d | e<br>f |',
        '<div class="wide" tabindex="0"><table><tr><th>a</th><th>b</th></tr>' +
          '<tr><td>c|d</td><td>e<br>f</td></tr></table></div>',
      ],
    ];
    for (const [markdown, shown] of cases) {
      const made = renderMarkdown(markdown);
      for (const part of made) part.removeAttribute('dir');
      equal(made.map((part) => part.outerHTML).join(''), shown);
    }
  },

  async 'Days are those of the calendar'() {
    const { dayOf } = await import('/_nuxt/words.js');
    const now = new Date(2025, 8, 20, 0, 30);
    const times = [[20, 0, 5], [19, 23, 50], [18, 1, 0], [14, 0, 0], [13, 23, 0]];
    const days = times.map((time) => dayOf(new Date(2025, 8, ...time), now));
    equal(days, ['Today, 00:05', 'Yesterday', 'Thursday', 'Sunday', '13 Sep 2025']);
  },

  async 'What is written stays until the wiki has it'() {
    const [main, capture] = [await open('/new'), await open('/capture')];
    main.write('title', 'Harbour');
    main.write('text', 'one\ntwo');
    capture.write('capture', 'Buy batteries');
    await reload(main);
    await reload(capture);
    equal([main.title.value, main.text.value, capture.capture.value], ['Harbour', 'one\ntwo', 'Buy batteries']);

    main.wiki.refusal = '127.0.0.1:44203: connection refused';
    const note = main.document.querySelector('.kept');
    main.text.focus();
    main.press('s', { ctrlKey: true });
    await main.until(() => note.className.includes('error'));
    equal(note.textContent, "Can't reach the service. Your text stays here.");
    main.wiki.refusal = '';
    main.press('s', { ctrlKey: true });
    await main.until(() => main.location.pathname === '/documents/9' && main.page.querySelector('br'));
    equal([main.title.value, main.text.value, localStorage.length], ['', '', 1]); // Quick capture's
  },

  async 'Saving is offered only where it is allowed'() {
    const main = await open('/new');
    const button = main.document.querySelector('#sheet button.main');
    await main.until(() => !button.hidden);
    main.change({ write_enabled: false });
    await main.until(() => button.hidden);
    equal(main.document.querySelector('.advice').textContent.includes('/home/mara/config.json'), true);
  },

  async 'People are told how their wiki is'() {
    const main = await open('/');
    const seen = () => main.document.body.innerText.replace(/\s+/g, ' ');
    const cases = [
      [{}, 'Up to date'],
      [{ sync_error: '127.0.0.1:44203: connection refused' }, 'Offline. You can still read everything'],
      [{ sync_error: 'the sign-in has expired', sign_in_expired: true }, 'Sign in again'],
      [{ sync_error: 'HTTP 500: database down' }, "The service can't answer at the moment."],
      [{ signed_in: false }, 'Sign in to read your wiki'],
      [{}, 'Recently updated'],
    ];
    for (const [state, words] of cases) {
      main.change({ signed_in: true, sync_error: '', sign_in_expired: false, ...state });
      await main.until(() => seen().includes(words));
      equal(/HTTP|refused|127/.test(seen()), false);
    }

    main.change({ signed_in: false });
    main.tell('deep-link', 'pelora://magic-login?token=secret');
    await main.until(() => seen().includes('Signing you in'));
    main.tell('web-bundle://unavailable', { reason: 'fetch manifest: pelora.tovrin.com: host not found' });
    await main.until(() => seen().includes("Can't reach the service. You can sign in as soon as that works. Try now"));
    main.change({ signed_in: true });
    await main.until(() => seen().includes('Recently updated'));

    main.wiki.isGone = true;
    for (let time = 0; time < 3; ++time) {
      main.tell('bridge-log', '[pelora-bridge] 2026/01/02 03:04:05.6 load config: unexpected end');
      main.tell('bridge-terminated', 1);
      await main.until(() => seen().includes(time < 2 ? 'Starting' : 'load config: unexpected end'));
    }
  },

  async 'Keys go through the list, and back to where one was reading'() {
    const main = await open('/');
    const focused = () => main.document.activeElement.pathname;
    await main.until(() => main.document.querySelectorAll('#results a').length === 3);
    main.query.focus();
    main.write('query', 'al');
    main.press('Enter');
    await main.until(() => main.document.activeElement.id === 'page');
    main.reading.scrollTop = 700;
    main.write('query', '');
    await main.until(() => main.document.querySelectorAll('#results a').length === 3);
    main.press('Escape');
    main.press('ArrowDown');
    main.press('ArrowDown');
    await main.until(() => main.document.title === 'Calibrating');
    main.wiki.documents.splice(1, 1);
    main.change({ last_change: 2 });
    await main.until(() => main.document.querySelectorAll('#results a').length === 2);
    equal(focused(), '/documents/3');
    main.history.back();
    await main.until(() => main.document.title === 'Alarms');
    equal(main.reading.scrollTop, 700);

    main.write('title', 'Draft'); // is listed first, and passed by like all others
    main.change({ last_change: 3 });
    await main.until(() => main.document.querySelectorAll('#results a').length === 3);
    main.press('Home');
    await main.until(() => !main.sheet.hidden);
    equal(focused(), '/new');
    main.document.activeElement.click();
    equal(main.document.activeElement.id, 'text');
  },

  async 'An open document follows its changes, and no error outlives its cause'() {
    const main = await open('/documents/1');
    await main.until(() => main.document.title === 'Alarms');
    const read = () => [...main.page.children].find((part) => part.textContent === 'Paragraph 40');
    const place = () => read().getBoundingClientRect().top;
    main.reading.scrollTop = 1500;
    const before = place();
    main.wiki.documents[0].body = `New at the top\n\n${main.wiki.documents[0].body}`;
    main.change({ last_change: 2 });
    await main.until(() => main.page.textContent.includes('New at the top'));
    equal(Math.round(place() - before), 0);

    main.wiki.isGone = true;
    main.document.querySelector('[href="/documents/2"]').click();
    await main.until(() => main.page.textContent.includes("can't be shown"));
    main.tell('bridge-terminated', 1);
    main.wiki.isGone = false;
    await main.until(() => main.document.title === 'Batteries');
  },
};

const failures = [];
for (const [name, test] of Object.entries(tests)) {
  localStorage.clear();
  await test().catch((error) => failures.push(`${name}: ${error.message}`));
  document.body.replaceChildren();
}
return failures.join('\n');
