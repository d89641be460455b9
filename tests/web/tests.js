// Tests of the built-in site, as the body of a function in a page of its own. Gives what has failed, a line for each.

function equal(actual, expected) {
  const [found, wanted] = [actual, expected].map((value) => JSON.stringify(value));
  if (found !== wanted) throw new Error(`${found} instead of ${wanted}`);
}

// A window with one of the site's pages. Its surroundings have put what a user does and sees into it.
async function open(path, width = 1000) {
  const frame = document.createElement('iframe');
  frame.style.cssText = `position: fixed; inset: 0; width: ${width}px; height: 500px`; // those out of sight are slow
  frame.src = path;
  document.body.append(frame);
  await new Promise((loaded) => (frame.onload = loaded));
  return frame.contentWindow;
}

const storedDrafts = () => Object.keys(disk.drafts).filter((name) => name.startsWith('draft'));

function writeElsewhere(name, draft) {
  disk.drafts[name] = draft;
  new BroadcastChannel('drafts').postMessage([name, draft]);
}

async function reload(page) {
  const frame = page.frameElement;
  page.location.reload();
  await new Promise((loaded) => (frame.onload = loaded));
}

// Each call of that tool waits until its function in this list is called.
function holdBack(page, tool) {
  const { fetch } = page;
  const answers = [];
  page.fetch = async (address, options) => {
    if (options?.body?.includes(tool)) await new Promise((answer) => answers.push(answer));
    return fetch(address, options);
  };
  return answers;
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
        'See https://a.org/Pelora_(sea), [b](https://a.org/c_(d)) or [e](/documents/7#h) in [*f*](#g), [i](/boards/7).',
        '<p>See <a href="https://a.org/Pelora_(sea)" target="_blank">a.org/Pelora_(sea)</a>, ' +
          '<a href="https://a.org/c_(d)" target="_blank">b</a> or <a href="/documents/7#h">e</a> in ' +
          '<span><em>f</em></span>, <a href="/boards/7">i</a>.</p>',
      ],
      ['<b>返金(<i>30</i>日)</b>と', '<p><b>返金(<i>30</i>日)</b>と</p>'],
      [
        '- a\n  - b\n- [ ] c\n\n3) d',
        '<ul><li>a<ul><li>b</li></ul></li><li><input type="checkbox" disabled=""> c</li></ul>' +
          '<ol start="3"><li>d</li></ol>',
      ],
      [
        '![a *b*](https://a.org/c.png) ![](data:,d)',
        '<p><em class="picture"><a href="https://a.org/c.png" target="_blank">a <em>b</em></a></em> <em>Image</em></p>',
      ],
      [
        '## [a](tel:+49) b ##',
        '<h2><a href="tel:+49" target="_blank">a</a> b</h2>',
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

  async 'Marks without an end take no time'() {
    const { renderMarkdown } = await import('/_nuxt/markdown.js');
    const start = performance.now();
    for (const mark of ['![', '[a](', '**a ', '_a ', '<b>', '> ', '1. ']) renderMarkdown(mark.repeat(10_000));
    for (const begin of ['', '# ', '- ', 'a|b\n-']) renderMarkdown(`${begin}${' '.repeat(300_000)}b`);
    equal(performance.now() - start < 60_000, true);
  },

  async 'Saved texts show what was written'() {
    const { asMarkdown } = await import('/_nuxt/to_markdown.js');
    const { renderMarkdown } = await import('/_nuxt/markdown.js');
    const cases = [
      ['2*3*4, 2**3**4, Bäcker*innen und Müller*innen', '<p>2*3*4, 2**3**4, Bäcker*innen und Müller*innen</p>'],
      ['f(*a, **b) *.cpp,*.h (*) 5~6~7 a_b_c __d__', '<p>f(*a, **b) *.cpp,*.h (*) 5~6~7 a_b_c __d__</p>'],
      [
        '**a *b* c**, "*d*", _e_ ~~f~~ **R**ead',
        '<p><strong>a <em>b</em> c</strong>, "<em>d</em>", <em>e</em> <s>f</s> <strong>R</strong>ead</p>',
      ],
      ['**A,** b. *C,* d **e,**', '<p><strong>A,</strong> b. <em>C,</em> d <strong>e,</strong></p>'],
      ['\\\\server\\share \\*a\\* ` &lt; <b>c</b>', '<p>\\\\server\\share \\*a\\* ` &amp;lt; &lt;b&gt;c&lt;/b&gt;</p>'],
      ['Offers\n\n[Marcus]: 12\n[Elena]: 14', '<p>Offers</p><p>[Marcus]: 12<br>[Elena]: 14</p>'],
      [
        'f[0](x) [a](https://a.org/b*c*d) https://a.org/b*c*d',
        '<p>f[0](x) <a href="https://a.org/b*c*d" target="_blank">a</a> ' +
          '<a href="https://a.org/b*c*d" target="_blank">a.org/b*c*d</a></p>',
      ],
      [
        'www.a.org/b_c_d.pdf',
        '<p><a href="http://www.a.org/b_c_d.pdf" target="_blank">www.a.org/b_c_d.pdf</a></p>',
      ],
      [
        'http://es:9200/*/_search, http://es:9200/*/_count',
        '<p><a href="http://es:9200/*/_search" target="_blank">es:9200/*/_search</a>, ' +
          '<a href="http://es:9200/*/_count" target="_blank">es:9200/*/_count</a></p>',
      ],
      [
        'a https://a.org, (https://b.org) or "https://c.org".',
        '<p>a <a href="https://a.org" target="_blank">a.org</a>, (<a href="https://b.org" target="_blank">b.org</a>) ' +
          'or "<a href="https://c.org" target="_blank">c.org</a>".</p>',
      ],
      ['> a\nb\n>5', '<blockquote><p>a</p></blockquote><p>b<br>&gt;5</p>'],
      [
        '>> a\n> - b\n> c\nd',
        '<blockquote><blockquote><p>a</p></blockquote><ul><li>b</li></ul><p>c</p></blockquote><p>d</p>',
      ],
      ['- a\n  b\n- c\nd', '<ul><li>a<br>b</li><li>c</li></ul><p>d</p>'],
      [
        'a\n|b|\n|---|\n|2*3*4 \\| d|\nc',
        '<p>a</p><div class="wide" tabindex="0"><table><tr><th>b</th></tr><tr><td>2*3*4 | d</td></tr></table></div>' +
          '<p>c</p>',
      ],
      [
        '10. a\n11. b\n\n1. c\n2. d\n5. e',
        '<ol start="10"><li>a</li><li>b</li></ol><ol start="1"><li>c</li><li>d</li></ol><ol start="5"><li>e</li></ol>',
      ],
      [
        '1. a\n   1) b\n   1) c\n1. d',
        '<ol start="1"><li>a<ol start="1"><li>b</li><li>c</li></ol></li><li>d</li></ol>',
      ],
      ['* a\n\n    b *c*', '<ul><li>a<p>b <em>c</em></p></li></ul>'],
      ['text**b** *a **b** 这是**重点**文字', '<p>text**b** *a **b** 这是<strong>重点</strong>文字</p>'],
      ['a\n https://a.org', '<p>a<br><a href="https://a.org" target="_blank">a.org</a></p>'],
      ['a\n---\nb\n===\n-- \nc', '<p>a</p><hr><p>b<br>===<br>--<br>c</p>'],
      [
        '`\\\\a __b__`\n```\n- \\\\a\n[b]: 2*3*4\n```\n\n    c\\d',
        '<p><code>\\\\a __b__</code></p><pre><code>- \\\\a\n[b]: 2*3*4</code></pre><p>    c\\d</p>',
      ],
    ];
    for (const [written, shown] of cases) {
      const made = renderMarkdown(await stored(asMarkdown(written))).map((part) => part.outerHTML).join('');
      equal(made.replace(/ dir="\w+"| +(?=<br>)/g, ''), shown);
    }

    const unmarked = [
      'def run():\n    a()\n\n    path = _ext._join(p, \'__init__.py\')\n\nOr:\n\n    $ echo `date`\n    - *a* | b\n    ---',
      'def deploy(host):\n    if host.up:\n        # again\n\n        restart(host)\n    return host',
      'jobs:\n  build:\n    steps:\n      - run: make\n\n\tclean:  x\ty',
      'class A:\n\n    def x(self, *a):\n        y = *a*b\n\nA()',
      'Name      Qty\nApples     10\n └── a *= b',
    ];
    for (const written of unmarked) {
      const made = renderMarkdown(await stored(asMarkdown(written)));
      for (const end of made.flatMap((part) => [...part.querySelectorAll('br')])) end.replaceWith('\n');
      equal(made.map((part) => part.textContent).join('\n\n'), written);
    }

    const start = performance.now();
    const marks = ['> ', '*a ', '[a] ', '[a](', '`', '``a ', '- ', '1. ', '- a\n', ' a\n', '\n'];
    for (const mark of marks) asMarkdown(mark.repeat(10_000));
    equal(performance.now() - start < 60_000, true);
  },

  async 'A first line is the title, and of a paragraph its beginning'() {
    const { takeTitle } = await import('/_nuxt/drafts.js');
    const paragraph = `${'Harbour '.repeat(12)}visit\nnext`;
    equal(takeTitle('# Harbour\n\nvisit'), ['Harbour', 'visit']);
    equal(takeTitle(paragraph), [`${'Harbour '.repeat(9)}Harbour…`, paragraph]);
    const block = '```python\ndef f(x):\n    return x\n```';
    equal(takeTitle(block), ['def f(x):…', block]);
    equal(takeTitle('| Name | Cost |\n|---|---|')[0], 'Name | Cost…');
    equal(takeTitle('1. milk\n2. eggs')[0], 'milk…');
    equal(takeTitle('\u{1F6A2}'.repeat(90))[0], `${'\u{1F6A2}'.repeat(79)}…`);
  },

  async 'A search names the words that it took for mistyped ones'() {
    const { wiki, write, until, document } = await open('/');
    wiki.note = 'No page has "alrams", so "alarms" was searched for. No page has "nihgt", so "night" was searched for.';
    write('query', 'a');
    await until(() => document.getElementById('heading').textContent === 'Results for “alarms”, “night”');
  },

  async 'Only keys that work are named'() {
    const line = ({ document }) => document.getElementById('capture');
    equal(line(await open('/')).hidden, true);
    top.hasShortcut = true;
    const page = await open('/');
    await page.until(() => !line(page).hidden);
  },

  async 'Quick capture stays open for the next note'() {
    const capture = await open('/capture');
    let isClosed = false;
    capture.close = () => (isClosed = true);
    const save = async (text) => {
      capture.write('capture', text);
      capture.press('Enter', { ctrlKey: true });
      await capture.until(() => capture.document.querySelector('.kept').textContent === 'Saved to your wiki');
    };
    capture.capture.focus();
    await save('Buy batteries');
    capture.dispatchEvent(new Event('drafts')); // as when a slow disk has stored the last keys
    equal(capture.document.querySelector('.kept').textContent, 'Saved to your wiki');
    const isLeft = async (act) => {
      act();
      await new Promise((passed) => setTimeout(passed, 1000));
      return isClosed;
    };
    equal(await isLeft(() => capture.press('Control')), false); // perhaps of Ctrl+Shift+N
    equal(await isLeft(() => capture.write('capture', 'and')), false);
    equal(await isLeft(() => capture.dispatchEvent(new Event('blur'))), false);
    await save('and bulbs');
    capture.press('Alt');
    capture.dispatchEvent(new Event('blur'));
    await capture.until(() => isClosed);
  },

  async 'Quick capture that is wanted again right after Escape begins a note'() {
    const capture = await open('/capture');
    capture.close = () => Object.defineProperty(capture, 'closed', { value: true });
    capture.write('capture', 'Buy batteries');
    capture.press('Escape');
    equal([capture.capture.value, capture.document.querySelector('.kept').textContent], ['', 'Go on with “Buy batteries”']);
  },

  async 'The next note may begin while the last is being saved'() {
    const capture = await open('/capture');
    capture.write('capture', 'Buy batteries');
    capture.press('Enter', { ctrlKey: true });
    capture.write('capture', 'Buy batteries Call Tom');
    await capture.until(() => capture.capture.value === 'Call Tom');
    equal(capture.wiki.documents[0].title, 'Buy batteries');
  },

  async 'Who is signed out while writing goes on seeing the text'() {
    const main = await open('/new');
    const seen = () => main.document.body.innerText.replace(/\s+/g, ' ');
    const isShown = (id) => main.document.getElementById(id).getClientRects().length > 0;
    await main.until(() => seen().includes('Up to date'));
    main.write('text', 'Harbour');
    main.change({ signed_in: false });
    await main.until(() => seen().includes("You aren't signed in any more. Copy your drafts"));
    main.tell('web-bundle://updated', { version: '2' });
    await main.until(() => seen().includes('Open it'));
    equal([isShown('text'), isShown('results'), isShown('sign-in')], [true, false, false]);
    main.text.focus();
    main.press('Escape');
    await main.until(() => isShown('sign-in'));
    main.document.querySelector('#sign-in a').click();
    await main.until(() => isShown('text'));
    equal(main.text.value, 'Harbour');
  },

  async 'Who is writing is warned of the application, which has no drafts'() {
    const main = await open('/new');
    const seen = () => main.document.getElementById('notices').innerText;
    main.tell('web-bundle://updated', { version: '2' });
    await main.until(() => seen().includes('The full Pelora is ready.'));
    equal(seen().includes('Save your drafts first'), false);
    main.write('text', 'Harbour');
    await main.until(() => seen().includes('Save your drafts first'));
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
    await main.until(() => note.textContent === 'Kept on this computer');
    main.press('s', { ctrlKey: true }); // out of habit: whoever does so writes on
    equal(note.textContent, 'Kept on this computer');
    main.press('Enter', { ctrlKey: true });
    await main.until(() => note.className.includes('error'));
    equal(note.textContent, "Can't reach the service. Your text stays here.");
    await main.until(() => main.document.getElementById('state').textContent.startsWith('Offline'));
    main.change({ sync_error: '' });
    await main.until(() => note.textContent === 'Kept on this computer');

    main.wiki.isSlow = true; // the document is made, but nobody hears of it
    main.wiki.refusal = 'the answer took too long';
    main.press('Enter', { ctrlKey: true });
    await main.until(() => note.className.includes('error'));
    main.write('text', 'one\ntwo\nthree');
    main.press('Enter', { ctrlKey: true }); // nor of this change
    await main.until(() => note.className.includes('error'));
    main.write('text', 'one\ntwo\nthree\nfour');
    [main.wiki.refusal, main.wiki.isSlow] = ['', false];
    main.press('Enter', { ctrlKey: true });
    await main.until(() => main.location.pathname === '/documents/9' && main.page.querySelectorAll('br').length === 3);
    equal([main.title.value, main.text.value, storedDrafts().length], ['', '', 1]); // Quick capture's
    equal(main.wiki.documents.length, 4);
  },

  async 'A text is saved once, though the copy never gets the document of the first attempt'() {
    for (const written of ['one', 'one two']) {
      const main = await open('/new');
      const note = main.document.querySelector('.kept');
      await main.until(() => !main.document.querySelector('#sheet button.main').hidden);
      Object.assign(main.wiki, { isSlow: true, isCut: true, refusal: '10.0.0.1: connection closed without an answer' });
      main.write('title', 'Harbour');
      main.write('text', 'one');
      main.text.focus();
      main.press('Enter', { ctrlKey: true });
      await main.until(() => note.className.includes('error'));
      Object.assign(main.wiki, { isSlow: false, refusal: '' });
      main.wiki.late.splice(0);
      main.write('text', written);
      main.press('Enter', { ctrlKey: true });
      await main.until(() => main.location.pathname === '/documents/9' && main.page.textContent.includes(written));
      equal([main.wiki.documents.length, Object.keys(main.wiki.made).length], [4, 1]);
    }
  },

  async 'Only what is shown takes the keys'() {
    for (const [width, signed_in, place] of [[1000, true, 'results'], [400, true, 'results'], [1000, false, 'sign-in']]) {
      const main = await open('/', width);
      const focused = () => main.document.activeElement.id;
      main.change({ signed_in });
      await main.until(() => main.document.getElementById(place).textContent && main.query.checkVisibility() === signed_in);
      main.tell('menu-action', 'new-document');
      equal([focused(), main.title.offsetHeight > 20], ['title', true]);
      if (!signed_in) continue;
      main.write('title', 'Harbour');
      main.press('Enter', { ctrlKey: true });
      await main.until(() => focused() === 'page');
      main.query.focus();
      main.frameElement.style.width = '400px';
      await main.until(() => focused() !== 'query');
    }
  },

  async 'Who writes on while a text is saved loses nothing'() {
    const main = await open('/new');
    const answers = holdBack(main, 'pelora_create_document');
    const note = main.document.querySelector('.kept');
    await main.until(() => !main.document.querySelector('#sheet button.main').hidden);
    main.write('title', 'Harbour');
    main.text.focus();
    main.press('Enter', { ctrlKey: true });
    await main.until(() => answers.length);
    main.write('text', 'one');
    main.press('Enter', { ctrlKey: true });
    equal([main.text.readOnly, note.textContent], [false, 'Saving']);
    answers[0]();
    await main.until(() => note.textContent === 'Saved, but for what you have written since');
    equal(main.text.value, 'one');
    main.press('Enter', { ctrlKey: true });
    await main.until(() => main.location.pathname === '/documents/9' && main.page.textContent.includes('one'));
    equal([answers.length, main.wiki.documents.length], [1, 4]);
  },

  async 'The way back to a draft that has been saved since leads to its document'() {
    const main = await open('/new');
    const answers = holdBack(main, 'pelora_create_document');
    await main.until(() => !main.document.querySelector('#sheet button.main').hidden);
    main.write('title', 'Harbour');
    main.title.focus();
    main.press('Enter', { ctrlKey: true });
    await main.until(() => answers.length);
    main.tell('menu-action', 'new-document');
    answers[0]();
    await main.until(() => main.notices.textContent.includes('“Harbour” is in your wiki.'));
    main.history.back();
    await main.until(() => main.location.pathname === '/documents/9' && main.document.title === 'Harbour');
  },

  async 'A text is called kept once it is on the disk'() {
    const main = await open('/new');
    const note = main.document.querySelector('.kept');
    let go;
    disk.turn = new Promise((passed) => (go = passed));
    main.write('title', 'Harbour');
    equal(note.textContent, '');
    go();
    await main.until(() => note.textContent === 'Kept on this computer');

    const asks = () => {
      const event = main.document.createEvent('BeforeUnloadEvent');
      event.initEvent('beforeunload', false, true);
      main.dispatchEvent(event);
      return Boolean(event.returnValue);
    };
    equal(asks(), false);
    disk.failure = '/home/mara/drafts/draft.5.json: no space left on device';
    main.write('text', 'one');
    await main.until(() => note.className.includes('error'));
    equal(note.textContent, "This computer's disk is full. Your text isn't kept. Please save it, or copy it.");
    equal(asks(), true);
    disk.failure = '';
    await main.until(() => note.textContent === 'Kept on this computer');
  },

  async 'A click waits for the keys that were pressed before it'() {
    const main = await open('/new');
    await main.until(() => main.document.querySelectorAll('#results a').length === 3);
    main.text.focus();
    main.press('f');
    main.write('text', 'f');
    const late = [...'or'].map((key) => new main.KeyboardEvent('keydown', { key, bubbles: true }));
    const click = (path, detail) => main.document.querySelector(`[href="${path}"]`)
      .dispatchEvent(new main.MouseEvent('click', { bubbles: true, cancelable: true, detail }));
    click('/documents/2', 1);
    for (const event of late) {
      main.document.activeElement.dispatchEvent(event);
      main.write('text', main.text.value + event.key);
      equal([main.document.activeElement.id, main.location.pathname.startsWith('/drafts/')], ['text', true]);
    }
    await new Promise((passed) => setTimeout(passed, 5));
    main.press('PageDown'); // pressed after it
    click('/documents/1', 2); // the second one of a double click
    equal(main.location.pathname, '/documents/2');
    const press = (element, detail) => // tells whether it chooses a place or a word there
      element.dispatchEvent(new main.MouseEvent('mousedown', { bubbles: true, cancelable: true, detail }));
    press(main.document.getElementById('write'), 1);
    equal([press(main.text, 2), press(main.text, 1), press(main.text, 2)], [false, true, true]);

    main.query.focus();
    main.press('ArrowDown');
    main.document.querySelector('[href="/documents/1"]').click(); // by Enter, which comes in its turn
    equal(main.location.pathname, '/documents/1');
  },

  async 'What is taken back in one draft never comes into another'() {
    const main = await open('/new');
    const edit = (...command) => main.document.execCommand(...command);
    writeElsewhere('draft/mara/5', { title: 'Gamma', text: '' });
    await main.until(() => main.document.querySelectorAll('#results a').length === 4);
    main.text.focus();
    edit('insertText', false, 'secret');
    equal(main.text.value, 'secret');
    edit('selectAll');
    edit('delete');
    main.document.querySelector('[href="/drafts/5"]').click();
    main.text.focus();
    for (let time = 0; time < 2; ++time) {
      edit('undo');
      equal([main.title.value, main.text.value], ['Gamma', '']);
    }
    const write = (key, command = 'insertText') => {
      main.press(key);
      edit(command, false, key);
    };
    for (const key of 'my own') write(key);
    for (const key of ['Backspace', 'Backspace']) write(key, 'delete');
    for (const before of ['my own', 'my', '']) {
      edit('undo');
      equal(main.text.value, before);
    }
  },

  async 'Who leaves a new document comes to the list, not into the last draft'() {
    const main = await open('/new');
    const focused = () => main.document.activeElement;
    await main.until(() => main.document.querySelectorAll('#results a').length === 3);
    main.title.focus();
    main.write('title', 'Harbour');
    main.press('Escape');
    equal([focused().pathname, main.title.value], [main.location.pathname, 'Harbour']);
    main.tell('menu-action', 'new-document');
    main.press('Escape');
    equal([focused().id, main.location.pathname], ['query', '/']);
    main.write('query', 'al');
    main.press('Escape');
    main.tell('menu-action', 'new-document');
    main.press('Escape');
    equal([main.query.selectionStart, main.query.selectionEnd], [0, 2]); // for the next search
  },

  async 'All of a page is selected and copied, and nothing beside it'() {
    const main = await open('/documents/2');
    await main.until(() => main.document.title === 'Batteries');
    main.page.focus();
    main.document.execCommand('selectAll');
    const copies = (text, markup) => {
      const clipboardData = new main.DataTransfer();
      main.page.dispatchEvent(new main.ClipboardEvent('copy', { clipboardData, bubbles: true }));
      const copied = clipboardData.getData('text/html').replace(/<.?(div|article)[^>]*>/g, '').trim();
      equal([clipboardData.getData('text/plain').trim(), copied], [text, markup]);
    };
    copies(
      'Batteries\nThey last for years.',
      '<header dir="auto"><h1>Batteries</h1></header><p dir="auto">They last for <em>years</em>.</p>',
    );
    main.getSelection().selectAllChildren(main.page.querySelector('em'));
    copies('years', '<em>years</em>');
    main.page.querySelector('em').innerHTML = '<a href="https://a.org/b">years</a>';
    main.getSelection().selectAllChildren(main.page.querySelector('em'));
    copies('years', '<em><a href="https://a.org/b">years</a></em>');
    main.getSelection().selectAllChildren(main.page.querySelector('h1'));
    copies('Batteries', 'Batteries');
    main.page.innerHTML = '<table><tr><td>1</td><td>2</td></tr></table>';
    const [first, second] = main.page.querySelectorAll('td');
    main.getSelection().setBaseAndExtent(first, 0, second, 0);
    copies('1', '1');
    equal(main.press('c', { ctrlKey: true }), true);
    main.getSelection().collapseToStart();
    equal(main.press('c', { ctrlKey: true }), false); // what was copied last stays
  },

  async 'Links have addresses that others know, and show documents here'() {
    const main = await open('/');
    const account = 'https://Wiki.example/api/1/8'; // as somebody wrote it
    main.change({ account });
    await main.until(() => main.sessionStorage.getItem('pelora.account') === account);
    main.wiki.documents[1].body = '[Alarms](/documents/1#a) [Harbour](/boards/7?b#c) ![Map](/f/1)';
    const row = '[href="https://wiki.example/documents/2"]';
    await main.until(() => main.document.querySelector(row));
    main.document.querySelector(row).click();
    await main.until(() => main.document.title === 'Batteries');
    const links = [...main.page.querySelectorAll('a')];
    const addresses = links.map(({ href, target }) => [href, target]);
    const places = ['documents/1#a', 'boards/7?b#c', 'f/1'];
    equal(addresses, places.map((place) => [`https://wiki.example/${place}`, '_blank']));
    const clipboardData = new main.DataTransfer();
    main.getSelection().selectAllChildren(main.page.querySelector('p'));
    main.page.dispatchEvent(new main.ClipboardEvent('copy', { clipboardData, bubbles: true }));
    equal(clipboardData.getData('text/x-pelora-written'), main.wiki.documents[1].body); // for another document
    links[0].click();
    await main.until(() => main.location.pathname === '/documents/1');
  },

  async 'What is copied from a page is written as it was'() {
    const { renderMarkdown } = await import('/_nuxt/markdown.js');
    const { asWritten } = await import('/_nuxt/as_written.js');
    const page = document.createElement('div');
    const text =
      '## A\n\nB **c** *d* ~~e~~ `f` ``g`h`` [i](/documents/7), https://a.org/j ![k](https://a.org/l.png)\n\n' +
      '3. m\n4. n\n   - [x] o\n   - [ ] p\n\n     > q\n\n| r | s |\n| --- | --- |\n| t \\| u | v |\n\n---\n\n' +
      '```python\nw\n\n\nx\n```\n\ny';
    page.append(...renderMarkdown(text));
    equal(asWritten(page).trim(), text);
    page.innerHTML = 'a<b> b </b>c<ul><li></li></ul><h2></h2>'; // as where a choice begins and ends by the way
    equal(asWritten(page).trim(), 'a **b** c');
    page.innerHTML = 'H<b>2</b>O <b>R</b>ead 这是<b>重点</b>文字';
    equal(asWritten(page), 'H2O **R**ead 这是**重点**文字');
  },

  async 'Several lines are pasted into the text, not into the title'() {
    const main = await open('/new');
    const paste = (text) => {
      const clipboardData = new main.DataTransfer();
      clipboardData.setData('text/plain', text);
      main.title.focus();
      main.title.dispatchEvent(new main.ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
      return main.document.activeElement.id;
    };
    equal([paste('Minutes\n'), paste('Minutes\n\n- one')], ['title', 'text']);
    main.title.select();
    paste('Plan\n');
    equal(main.title.value, 'Plan ');
    main.document.execCommand('undo');
    equal(main.title.value, 'Minutes ');
  },

  async 'Parts of a page are pasted as they were written, however long they are'() {
    const main = await open('/new');
    const paste = (written) => {
      const clipboardData = new main.DataTransfer();
      clipboardData.setData('text/x-pelora-written', written);
      main.text.dispatchEvent(new main.ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    };
    const long = '## A\n\n- b  **c**\n  - <i>d</i> &amp;\n\n'.repeat(999).trim();
    main.write('text', 'one\n\ntwo three\n\nfour');
    main.text.focus();
    main.text.setSelectionRange(8, 9);
    paste(' **and** ');
    equal(main.text.value, 'one\n\ntwo **and** three\n\nfour');
    main.text.setSelectionRange(5, 5);
    paste(long);
    equal(main.text.value === `one\n\n${long}two **and** three\n\nfour`, true);
    main.document.execCommand('undo');
    equal(main.text.value, 'one\n\ntwo **and** three\n\nfour');
    main.text.dispatchEvent(new main.MouseEvent('mousedown', { button: 1, bubbles: true }));
    paste('not what is selected elsewhere');
    equal(main.text.value, 'one\n\ntwo **and** three\n\nfour');
  },

  async 'Who pastes a picture into a draft hears that only text is kept there'() {
    const main = await open('/new');
    const clipboardData = new main.DataTransfer();
    clipboardData.items.add(new main.File(['picture'], 'image.png', { type: 'image/png' }));
    main.text.dispatchEvent(new main.ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    const note = main.document.querySelector('.kept');
    equal(note.textContent, 'Only text is kept here. Pictures can be added once this is in your wiki.');
    main.write('text', 'one');
    await main.until(() => note.textContent === 'Kept on this computer');
  },

  async 'The title takes as many lines as it needs'() {
    const main = await open('/new');
    const heightOf = (title) => {
      main.write('title', title);
      return main.title.clientHeight;
    };
    const [one, several, again] = ['Minutes', 'Minutes of the meeting '.repeat(9), 'Minutes'].map(heightOf);
    equal([several > 2 * one, again], [true, one]);
  },

  async 'After a refusal a text is saved at once'() {
    const main = await open('/new');
    const { fetch } = main;
    main.fetch = (address, options) => (address.endsWith('/sync') ? new Promise(() => {}) : fetch(address, options));
    main.write('title', 'Harbour');
    main.wiki.refusal = 'HTTP 503: try later';
    main.text.focus();
    main.press('Enter', { ctrlKey: true });
    await main.until(() => main.document.querySelector('.kept').className.includes('error'));
    main.wiki.refusal = '';
    main.document.activeElement.blur();
    main.press('Enter', { ctrlKey: true });
    await main.until(() => main.location.pathname === '/documents/9');
  },

  async 'A text whose window was closed while it was saved is no draft any more'() {
    const main = await open('/');
    const seen = () => main.document.getElementById('results').textContent;
    await main.until(() => seen().includes('Alarms'));
    const tried = { title: 'Call Tom', text: 'today', at: Date.now() };
    writeElsewhere('draft/mara/5', { title: '', text: 'Call Tom\ntoday', tried });
    writeElsewhere('draft/mara/6', { title: '', text: 'Call Tom\ntomorrow', tried });
    await main.until(() => main.document.querySelectorAll('#results a').length === 5);
    main.wiki.documents.unshift({ id: 9, title: 'Call Tom', updated: '2025-09-13T09:00:00Z', body: 'today' });
    main.change({ last_change: 2 });
    await main.until(() => storedDrafts().length === 1);
    equal(storedDrafts(), ['draft/mara/6']);
  },

  async 'What one window writes is neither moved nor dropped under its hands by another'() {
    top.isStarting = true;
    const [main, capture] = [await open('/'), await open('/capture')];
    top.isStarting = false;
    const name = `draft/mara/${capture.location.hash.slice(1)}`;
    const note = capture.document.querySelector('.kept');
    const heard = () => new Promise((passed) => setTimeout(passed, 50));
    capture.write('capture', 'Call T');
    await heard();
    main.wiki.isGone = false;
    main.change({}); // it learns first whose the drafts are
    await main.until(() => name in disk.drafts);
    await heard();
    equal(capture.capture.value, 'Call T');
    capture.write('capture', 'Call Tom');
    new BroadcastChannel('drafts').postMessage([name, { title: '', text: 'Call T' }, 'mara']); // on its way meanwhile
    await heard();
    equal([capture.capture.value, storedDrafts(), disk.drafts[name].text], ['Call Tom', [name], 'Call Tom']);

    capture.wiki.isGone = false;
    capture.change({});
    Object.assign(capture.wiki, { isSlow: true, refusal: 'the answer took too long' });
    capture.capture.focus();
    capture.press('Enter', { ctrlKey: true });
    await capture.until(() => note.className.includes('error'));
    main.wiki.documents.unshift({ id: 9, title: 'Call Tom', updated: '2025-09-13T09:00:00Z', body: '' });
    main.change({ last_change: 2 }); // it sees the document first
    await main.until(() => main.document.getElementById('results').textContent.includes('Alarms'));
    await heard();
    Object.assign(capture.wiki, { isSlow: false, refusal: '' });
    capture.press('Enter', { ctrlKey: true });
    await capture.until(() => note.textContent === 'Saved to your wiki');
    equal([capture.wiki.documents.filter(({ id }) => id === 9).length, storedDrafts()], [1, []]);
  },

  async 'Another account sees neither pages nor drafts of the last one'() {
    const main = await open('/new');
    const seen = () => main.document.body.innerText.replace(/\s+/g, ' ');
    main.write('title', 'Salaries');
    await main.until(() => seen().includes('Salaries') && seen().includes('Alarms'));
    main.wiki.state.account = 'tom';
    main.wiki.documents = [{ id: 1, title: 'Boats', updated: '2025-09-12T09:00:00Z', body: 'Two.' }];
    main.title.focus();
    main.press('Enter', { ctrlKey: true });
    await main.until(() => seen().includes('Another workspace is open now') || !seen().includes('Salaries'));
    main.change({});
    await main.until(() => seen().includes('Boats'));
    equal([main.location.pathname, /Salaries|Alarms/.test(seen()), main.wiki.documents.length], ['/', false, 1]);

    main.document.querySelector('[href="/documents/1"]').click();
    await main.until(() => seen().includes('Two.'));
    main.wiki.documents = [];
    main.change({ account: 'mara' });
    await main.until(() => seen().includes('Salaries'));
    equal([main.location.pathname, seen().includes('Two.')], ['/', false]);
  },

  async 'Drafts stay whose they are when the service gets another address'() {
    writeElsewhere('draft/https://old.example/1/7/5', { title: 'Harbour', text: '' });
    writeElsewhere('draft/https://old.example/1/8/6', { title: 'Salaries', text: '' });
    const main = await open('/');
    const seen = () => main.document.getElementById('results').textContent;
    main.change({ account: 'https://new.example/1/7' });
    await main.until(() => seen().includes('Harbour') && seen().includes('Alarms'));
    equal([seen().includes('Salaries'), storedDrafts().length], [false, 2]);
  },

  async 'Each new document and each note begins empty, and the others wait'() {
    const main = await open('/new');
    const listed = () => [...main.document.querySelectorAll('#results b')].map((title) => title.textContent);
    await main.until(() => listed().length === 3);
    main.write('title', 'Harbour');
    main.tell('menu-action', 'new-document');
    equal([main.title.value, main.location.pathname], ['', '/new']);
    main.query.focus();
    main.tell('menu-action', 'new-document');
    equal(main.document.activeElement.id, 'title');
    main.write('text', 'Offers\nfrom Skarvik');
    equal(listed().slice(0, 3), ['Offers', 'Harbour', 'Alarms']);
    main.document.querySelector('#results li:nth-child(2) a').click();
    equal([main.title.value, main.text.value], ['Harbour', '']);
    main.write('title', '');
    equal(listed().slice(0, 2), ['Offers', 'Alarms']);
    main.write('query', 'skarvik off');
    await main.until(() => main.heading.textContent === 'One result');
    equal(listed(), ['Offers']);

    const note = await open('/capture');
    const entries = note.history.length;
    equal(note.capture.value, '');
    note.document.querySelector('.kept a').click();
    await note.until(() => note.capture.value === 'Offers\nfrom Skarvik');
    equal([note.document.activeElement.id, note.history.length], ['capture', entries]); // or it couldn't close itself
  },

  async 'A chosen space holds what is searched and written'() {
    const main = await open('/');
    main.wiki.spaces = [{ id: 4, name: 'Product' }];
    main.wiki.documents[1].space_id = 4;
    main.change({ last_change: 2 });
    await main.until(() => !main.space.hidden);
    const count = (links) => main.until(() => main.document.querySelectorAll('#results a').length === links);
    main.space.value = '4';
    main.space.dispatchEvent(new Event('change'));
    await count(1);
    main.space.focus();
    main.press('ArrowDown');
    equal([main.document.activeElement.pathname, main.space.value], ['/documents/2', '4']);
    main.space.focus();
    main.press('/');
    equal([main.document.activeElement.id, main.press('/')], ['query', false]); // it takes no sign

    main.write('query', 'al');
    await main.until(() => main.heading.textContent === 'Nothing found for “al” in Product');
    main.write('query', 'ba');
    await main.until(() => main.heading.textContent === 'One result in Product');
    main.write('query', 'a');
    await main.until(() => main.heading.textContent === 'Nothing found for “a” in Product');
    main.document.querySelector('#results button').click();
    await main.until(() => main.heading.textContent === 'One result');
    main.space.value = '4';
    main.space.dispatchEvent(new Event('change'));
    main.write('query', '');
    main.tell('menu-action', 'new-document');
    main.write('title', 'Prices');
    equal(main.document.querySelector('#sheet button.main').textContent, 'Save in Product');
    main.press('Enter', { ctrlKey: true });
    await main.until(() => main.location.pathname === '/documents/9');
    main.change({ last_change: 3 });
    await count(2);
  },

  async 'Saving is offered only where it is allowed'() {
    const main = await open('/new');
    const button = main.document.querySelector('#sheet button.main');
    await main.until(() => !button.hidden);
    main.change({ write_enabled: false });
    await main.until(() => button.hidden);
    equal(main.document.querySelector('.advice').textContent.includes('/home/mara/config.json'), true);
    main.press('Enter', { ctrlKey: true });
    equal(main.document.querySelector('.kept').textContent, 'Saving to the wiki is switched off on this computer.');
  },

  async 'People are told how their wiki is'() {
    const main = await open('/');
    const seen = () => main.document.body.innerText.replace(/\s+/g, ' ');
    const cases = [
      [{}, 'Up to date'],
      [{ syncing: true, arriving: true }, 'Not all documents are here yet'],
      [{ syncing: false, arriving: false }, 'Up to date'],
      [{ sync_error: '127.0.0.1:44203: connection refused' }, 'Offline. You can still read everything'],
      [{ sync_error: 'host not found', arriving: true }, 'Offline. Not all documents are here yet'],
      [{ sync_error: 'the sign-in has expired', sign_in_expired: true, arriving: false }, 'Sign in again'],
      [{ sync_error: 'HTTP 500: database down' }, "The service can't answer at the moment."],
      [{ sync_error: 'ssl certificate problem: certificate is not yet valid' }, "Your clock may be wrong."],
      [{ signed_in: false }, 'Sign in to read your wiki'],
      [{}, 'Recently updated'],
    ];
    for (const [state, words] of cases) {
      main.change({ signed_in: true, sync_error: '', sign_in_expired: false, ...state });
      await main.until(() => seen().includes(words));
      equal(/HTTP|refused|127/.test(seen()), false);
    }

    main.change({ signed_in: false });
    main.wiki.link = 'pelora://documents/2';
    main.tell('deep-link', main.wiki.link);
    await main.until(() => main.location.pathname === '/documents/2');
    equal(seen().includes('Signing you in'), false);
    main.wiki.link = 'pelora://magic-login?token=secret';
    main.tell('deep-link', main.wiki.link);
    await main.until(() => seen().includes('Signing you in'));
    main.tell('web-bundle://unavailable', { reason: 'fetch manifest: pelora.tovrin.com: host not found' });
    await main.until(() => seen().includes("Can't reach the service. You can sign in as soon as that works. Try now"));
    main.tell('web-bundle://unavailable', { reason: 'manifest status: 503' });
    await main.until(() => seen().includes("The service can't answer at the moment. You can sign in"));
    main.change({ signed_in: true });
    await main.until(() => seen().includes('Recently updated'));

    main.change({ config_error: '/home/mara/config.json: "," or "}" expected at line 3' });
    await main.until(() => seen().includes('/home/mara/config.json: "," or "}" expected at line 3 Show the file'));
    equal(seen().includes('Up to date'), true);
    main.change({ config_error: '' });
    await main.until(() => !seen().includes('config.json'));

    main.wiki.isGone = true;
    main.tell('bridge-log', "[pelora-bridge] 2026/01/02 03:04:05.6 warning: can't find this bridge: read-only file system");
    main.tell('bridge-log', '[pelora-bridge] 2026/01/02 03:04:05.7 listening on 127.0.0.1:4711');
    await main.until(() => seen().includes("Pelora can't write to its own folder"));
    equal(seen().includes('read-only file system'), true);
    main.tell('bridge-terminated', 1);
    main.wiki.isGone = false;
    await main.until(() => seen().includes('Up to date'));
    main.wiki.isGone = true;
    for (let time = 0; time < 3; ++time) {
      main.tell('bridge-log', '[pelora-bridge] 2026/01/02 03:04:05.6 load config: unexpected end');
      main.tell('bridge-terminated', 1);
      main.tell('bridge-log', '[pelora-bridge] 2026/01/02 03:04:05.6 listening on 127.0.0.1:4711');
      await main.until(() => seen().includes(time < 2 ? 'Starting' : 'load config: unexpected end'));
    }
    main.wiki.isGone = false;
    main.change({});
    await main.until(() => seen().includes('Up to date'));
    main.wiki.isGone = true;
    main.tell('bridge-log', '[pelora-bridge] 2026/01/02 03:04:05.6 load config: /home/mara/config.json: unexpected end');
    main.tell('bridge-terminated', 1);
    await main.until(() => seen().includes('/home/mara/config.json: unexpected end Show the file'));
  },

  async 'Keys go through the list, and back to where one was reading'() {
    const main = await open('/');
    const focused = () => main.document.activeElement.pathname;
    await main.until(() => main.document.querySelectorAll('#results a').length === 3);
    main.query.focus();
    main.write('query', 'al');
    main.press('Enter');
    await main.until(() => main.document.activeElement.id === 'page');
    equal(main.getSelection().anchorNode.textContent, 'Alarms'); // where a screen reader begins
    main.reading.scrollTop = 700;
    main.write('query', '');
    await main.until(() => main.document.querySelectorAll('#results a').length === 3);
    main.press('Escape');
    main.press('ArrowDown');
    main.press('ArrowDown');
    await main.until(() => main.document.title === 'Calibrating');
    const row = main.document.activeElement;
    main.wiki.documents.splice(1, 1);
    main.change({ last_change: 2 });
    await main.until(() => main.document.querySelectorAll('#results a').length === 2);
    equal([focused(), main.document.activeElement === row], ['/documents/3', true]);
    main.history.back();
    await main.until(() => main.document.title === 'Alarms');
    equal(main.reading.scrollTop, 700);

    // Another window has begun a draft. It is listed first, and passed by like all others.
    writeElsewhere('draft/mara/5', { title: 'Draft', text: '' });
    await main.until(() => main.document.querySelectorAll('#results a').length === 3);
    main.press('Home');
    await main.until(() => !main.sheet.hidden);
    equal(focused(), '/drafts/5');
    main.document.activeElement.click();
    equal(main.document.activeElement.id, 'text');

    main.query.focus();
    main.write('query', 'draft');
    equal(main.press('Enter'), false); // which would become a line of the draft
    await main.until(() => main.document.activeElement.id === 'text');
  },

  async 'A list goes on as far as somebody reads it, in a space as well'() {
    const main = await open('/');
    const count = () => main.document.querySelectorAll('#results a').length;
    main.wiki.spaces = [{ id: 5, name: 'Sea' }];
    main.wiki.documents = Array.from({ length: 150 }, (_, at) => ({ id: at + 1, title: `Page ${at}`, space_id: 5 }));
    main.change({ last_change: 2 });
    await main.until(() => count() === 50);
    main.query.focus();
    for (let at = 0; at < 140; at += 1) {
      await main.until(() => count() > at);
      main.press('ArrowDown');
    }
    equal(main.document.activeElement.textContent.includes('Page 139'), true);
    equal(count(), 150);
    main.space.value = 5;
    main.space.dispatchEvent(new Event('change'));
    await main.until(() => count() === 50);
    main.results.scrollTop = main.results.scrollHeight;
    await main.until(() => count() === 100);
  },

  async 'The search gets the keys also where it had no room'() {
    const main = await open('/new', 400); // with room for one column
    main.press('k', { ctrlKey: true });
    equal(main.document.activeElement.id, 'query');
  },

  async 'A draft is thrown away, and comes back when that was a mistake'() {
    const main = await open('/new', 400); // with room for one column
    main.write('title', 'Plan');
    main.document.querySelector('.discard').click();
    equal([main.location.pathname, storedDrafts().length], ['/', 0]);
    const undo = main.document.querySelector('#notices button');
    equal(undo.checkVisibility({ visibilityProperty: true }), true);
    undo.click();
    await main.until(() => main.document.getElementById('title').value === 'Plan');
    equal(storedDrafts().length, 1);
  },

  async 'A search that takes its time says so'() {
    const main = await open('/');
    await main.until(() => main.document.querySelectorAll('#results a').length === 3);
    const answers = holdBack(main, 'pelora_search');
    main.write('query', 'bat');
    await main.until(() => main.heading.textContent === 'Still looking');
    answers[0]();
    await main.until(() => main.heading.textContent === 'One result');
  },

  async 'Names are found in drafts and marked without their special letters'() {
    writeElsewhere('draft/mara/5', { title: 'Søren in Wrocław', text: 'Đà Nẵng' });
    writeElsewhere('draft/mara/6', { title: 'Sofia', text: '' });
    const main = await open('/');
    const rows = () => [...main.document.querySelectorAll('#results b')].map((title) => title.innerHTML).join();
    for (const [query, shown] of [
      ['wrocl', 'Søren in <mark>Wrocł</mark>aw'],
      ['SOREN nang', '<mark>Søren</mark> in Wrocław'],
      ['sören', '<mark>Søren</mark> in Wrocław'],
    ]) {
      main.write('query', query);
      await main.until(() => rows() === shown);
    }
  },

  async 'Of a document that is asked for twice only the last answer counts'() {
    const main = await open('/');
    await main.until(() => main.document.querySelectorAll('#results a').length === 3);
    const answers = holdBack(main, 'pelora_read_doc');
    main.query.focus();
    main.press('Enter');
    await main.until(() => answers.length === 1);
    main.change({ last_change: 2 });
    await main.until(() => answers.length === 2);
    answers[1]();
    await main.until(() => main.document.activeElement.id === 'page');
    equal(main.getSelection().anchorNode.textContent, 'Alarms'); // where a screen reader begins
    main.reading.scrollTop = 700;
    answers[0]();
    await new Promise((passed) => setTimeout(passed, 50));
    equal(main.reading.scrollTop, 700);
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
  Object.assign(disk, { drafts: {}, failure: '', turn: null });
  sessionStorage.clear();
  await test().catch((error) => failures.push(`${name}: ${error.message}`));
  document.body.replaceChildren();
}
return failures.join('\n');
