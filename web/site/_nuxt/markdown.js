// Shows Markdown. Everything becomes elements and text, never markup, so a document can't run anything here.

export const element = (name, children = [], properties = {}) => {
  const made = Object.assign(document.createElement(name), properties);
  made.append(...children);
  return made;
};

// In "()", perhaps within "<>" and with a title behind it. It may hold parentheses.
const address = String.raw`\((?:<((?:\\.|[^\\<>])*)>|((?:\([^\s()]*\)|[^\s()])*))(?:\s+"(?:\\.|[^\\"])*")?\s*\)`;

// A piece of the text between marks, whose last class of characters is still open for one more. No two pieces begin
// alike, and there are only so many, or the search for a closing mark that isn't there could take forever.
const piece = String.raw`\\[^]|\x60[^\x60]*\x60|[^\\\x60`;
const some = '{1,5000}?';
const letter = String.raw`[\p{L}\p{N}]`;

// All are tried where one of `signs` stands, and the first that fits wins.
const signs = /[`![<*~_\\]|&#|https?:|(?<! ) {2,}\n/g;
const spans = [
  [/(?<!`)(`+)(?!`)([^]*?[^`])\1(?!`)/, ([, , code]) => element('code', [code.replace(/^ (.*\S.*) $/s, '$1')])],
  [
    String.raw`!\[((?:\\.|[^\][\\])*)\]${address}`,
    ([, description, enclosed, plain]) => {
      const [href, content] = [unescaped(enclosed ?? plain), description ? inline(description) : ['Image']];
      if (!/^(?:https?:|\/)/.test(href)) return element('em', content);
      return element('em', [link(content, href)], { className: 'picture' });
    },
  ],
  [
    String.raw`\[((?:!\[[^\][]{0,500}\]\([^)]{0,2000}\)|\\.|[^\][\\]){1,5000})\]${address}`,
    ([whole, text, enclosed, plain]) => {
      const href = unescaped(enclosed ?? plain);
      if (href.startsWith('/')) return element('a', inline(text), { href }); // a place of the service's
      if (href.startsWith('#')) return element('span', inline(text));
      return /^(?:https?|mailto|tel):/.test(href) ? link(inline(text.replace(scheme, '')), href) : whole;
    },
  ],
  [/<(https?:\/\/[^\s<>]*)>/, ([, href]) => bareLink(href)],
  [
    /https?:\/\/(?:\([^\s()<>]*\)|[^\s()<>])*(?:\([^\s()<>]*\)|[^\s()<>.,;:!?\]'"*\\])/,
    ([href]) => bareLink(unescaped(href)),
  ],
  [
    String.raw`\*\*(?=\S)((?:\*(?!\*(?!\*))|${piece}*])${some})(?<=\S)\*\*(?!\*)`,
    ([, text]) => element('strong', inline(text)),
  ],
  [
    String.raw`(?<!\*)\*(?![\s*])((?:\*\*|${piece}*])${some})(?<=\S)\*(?!\*)`,
    ([, text]) => element('em', inline(text)),
  ],
  [
    String.raw`(?<!${letter})_(?![\s_])((?:(?<=${letter})_(?=${letter})|${piece}_])${some})(?<=\S)_(?!${letter})`,
    ([, text]) => element('em', inline(text)),
  ],
  [String.raw`~~(?=\S)((?:${piece}])${some})~~`, ([, text]) => element('s', inline(text))],
  ...['b', 'i', 's'].map((name) => [  // not one with "\1", which WebKit misses in Japanese text
    `<${name}>([^]{1,2000}?)</${name}>`,
    ([, text]) => element(name, inline(text)),
  ]),
  [/ {2,}\n|\\\n|<br>/, () => element('br')],
  [/\\([!-/:-@[-`{-~])/, ([, character]) => character],
  [/&#(\d{1,6});/, ([, number]) => String.fromCodePoint(number)],
].map(([pattern, make]) => [new RegExp(pattern.source ?? pattern, 'uy'), make]);

const link = (content, href) => element('a', content, { href, target: '_blank' });
const bareLink = (href) => link([href.replace(scheme, '')], href);
const scheme = /^https?:\/\//;
const unescaped = (text) => text.replace(/\\([!-/:-@[-`{-~])/g, '$1');

function inline(text) {
  const parts = [];
  let done = 0;
  for (const { index } of text.matchAll(signs)) {
    if (index < done) continue; // within the last one
    for (const [pattern, make] of spans) {
      pattern.lastIndex = index;
      const found = pattern.exec(text);
      if (!found) continue;
      parts.push(text.slice(done, index), make(found));
      done = index + found[0].length;
      break;
    }
  }
  return [...parts, text.slice(done)];
}

export const fence = /^\s*(`{3,})([^`]*)$/;
export const rule = /^\s*([-*_])(?:\s*\1){2,}\s*$/;
export const item = /^(\s*)(?:([-*+])|(\d+)([.)]))(?:\s+|$)/;
export const startsTable = (line, next = '') => line.includes('|') && next.includes('-') && !/[^\s|:-]/.test(next);
const startsBlock = (line) => /^\s*(?:#{1,6}\s|>)/.test(line) || [fence, rule, item].some((start) => start.test(line));
const cells = (row) =>
  row.replace(/^\s*\||\|\s*$/g, '').split(/(?<!\\)\|/).map((cell) => inline(cell.trim().replaceAll('\\|', '|')));

// Takes the lines of one block off the front of `lines`.
function block(lines, depth) {
  const takeWhile = (wanted) => {
    const end = lines.findIndex((line, index) => index > 0 && !wanted(line));
    return lines.splice(0, end < 0 ? lines.length : end);
  };
  const [line] = lines;
  const heading = /^(#{1,6})\s+(.*)$/.exec(line);
  if (heading) {
    lines.shift();
    return element(`h${heading[1].length}`, inline(heading[2].trimEnd().replace(/(?<!\s)\s+#+$/, '')));
  }
  const [, marks, language] = fence.exec(line) ?? [];
  if (marks) {
    const code = takeWhile((next) => next.trim() !== marks).slice(1);
    lines.shift();
    const properties = language.trim() && { className: `language-${language.trim()}` };
    return element('pre', [element('code', [code.join('\n')], properties)]);
  }
  if (rule.test(line)) {
    lines.shift();
    return element('hr');
  }
  if (/^\s*>/.test(line)) {
    const quoted = takeWhile((next) => /^\s*>/.test(next));
    return element('blockquote', blocks(quoted.map((next) => next.replace(/^\s*> ?/, '')), depth + 1));
  }
  if (item.test(line)) return list(lines, depth);
  if (startsTable(line, lines[1])) {
    const [head, , ...rows] = takeWhile((next) => next.includes('|'));
    const row = (text, cell) => element('tr', cells(text).map((content) => element(cell, content)));
    const table = element('table', [row(head, 'th'), ...rows.map((text) => row(text, 'td'))]);
    return element('div', [table], { className: 'wide', tabIndex: 0 }); // scrolls by itself, by keys too
  }
  const text = takeWhile((next) => next.trim() && !startsBlock(next)).map((next) => next.replace(/^[ \t]+/, ''));
  return element('p', inline(text.join('\n').replace(/(?<! {2}|\\)\n/g, ' '))); // the others break it
}

// What is indented below an item belongs to it. Another mark begins another list.
function list(lines, depth) {
  const [, indent, bullet, number, after] = item.exec(lines[0]);
  const made = element(number ? 'ol' : 'ul', [], number ? { start: Number(number) } : {});
  for (let match; lines.length && (match = item.exec(lines[0])) && match[1].length === indent.length; ) {
    if (match[2] !== bullet || match[4] !== after) break;
    const [, box, first] = /^(?:\[([ xX])\](?: |$))?(.*)$/s.exec(lines.shift().slice(match[0].length));
    const own = [first];
    const margin = new RegExp(`^\\s{0,${match[0].length}}`);
    const belongs = (line) => !line.trim() || /^\s*/.exec(line)[0].length > indent.length;
    while (lines.length && belongs(lines[0])) own.push(lines.shift().replace(margin, ''));
    const [text, ...rest] = blocks(own, depth + 1);
    const content = text?.localName === 'p' ? [...text.childNodes, ...rest] : [text ?? '', ...rest];
    if (box) content.unshift(element('input', [], { type: 'checkbox', checked: box !== ' ', disabled: true }), ' ');
    made.append(element('li', content));
  }
  return made;
}

// Deeper than anybody writes, text stays as it is, for each level takes time and memory.
function blocks(lines, depth = 0) {
  if (depth > 50) return [element('p', [lines.join('\n')])];
  const made = [];
  while (lines.length) {
    if (lines[0].trim()) made.push(block(lines, depth));
    else lines.shift();
  }
  return made;
}

// Each block runs in the direction of its own script.
export const renderMarkdown = (text) =>
  blocks(text.split(/\r?\n/)).map((made) => Object.assign(made, { dir: made.localName === 'pre' ? 'ltr' : 'auto' }));
