// Shows Markdown. Everything becomes elements and text, never markup, so a document can't run anything here.

export const element = (name, children = [], properties = {}) => {
  const made = Object.assign(document.createElement(name), properties);
  made.append(...children);
  return made;
};

// Of a link or image, with or without "<>", and perhaps a title. It may hold parentheses.
const address = String.raw`\((?:<((?:\\.|[^\\<>])*)>|((?:\([^\s()]*\)|[^\s()])*))(?:\s+"(?:\\.|[^\\"])*")?\s*\)`;

const spans = [
  [/`([^`]+)`/, ([, code]) => element('code', [code])],
  [
    new RegExp(String.raw`!\[((?:\\.|[^\]\\])*)\]${address}`),
    ([, description]) => element('em', description ? inline(description) : ['Image']),
  ],
  [
    new RegExp(String.raw`\[((?:!\[[^\]]*\]\([^)]*\)|\\.|[^\]\\])+)\]${address}`),
    ([whole, text, enclosed, plain]) => {
      const href = (enclosed ?? plain).replace(/\\(.)/g, '$1');
      if (/^\/documents\/\d+$/.test(href)) return element('a', inline(text), { href });
      return /^(?:https?|mailto):/.test(href) ? link(text, href) : whole;
    },
  ],
  [/<?(https?:\/\/[^\s<>]*[^\s<>.,;:!?)\]'"])>?/, ([, href]) => link(href, href)],
  [/\*\*(.+?)\*\*/, ([, text]) => element('strong', inline(text))],
  [/~~(.+?)~~/, ([, text]) => element('s', inline(text))],
  [/\*([^\s*](?:[^*]*[^\s*])?)\*/, ([, text]) => element('em', inline(text))],
  [/(?<![\p{L}\p{N}])_([^\s_](?:[^_]*[^\s_])?)_(?![\p{L}\p{N}])/u, ([, text]) => element('em', inline(text))],
  [/\\([!-/:-@[-`{-~])/, ([, character]) => character],
  [/<(b|i|s)>(.+?)<\/\1>/, ([, name, text]) => element(name, inline(text))],
  [/ {2,}\n|\\\n|<br>/, () => element('br')],
];

const link = (text, href) => element('a', inline(text.replace(/^https?:\/\//, '')), { href, target: '_blank' });

// The span that begins first wins; of two that begin together, the one that stands first above.
function inline(text) {
  const parts = [];
  while (text) {
    const found = spans.map(([pattern, make]) => ({ match: pattern.exec(text), make })).filter(({ match }) => match);
    if (!found.length) break;
    const { match, make } = found.reduce((first, other) => (other.match.index < first.match.index ? other : first));
    parts.push(text.slice(0, match.index), make(match));
    text = text.slice(match.index + match[0].length);
  }
  return [...parts, text];
}

const item = /^(\s*)(?:[-*+]|(\d+)[.)])\s+/;
const startsBlock = /^\s*(?:#{1,6}\s|```|>|(?:[-*+]|\d+[.)])\s|([-*_])(?:\s*\1){2,}\s*$)/;
const cells = (row) => row.replace(/^\s*\||\|\s*$/g, '').split(/(?<!\\)\|/).map((cell) => inline(cell.trim()));

// Takes the lines of one block off the front of `lines`.
function block(lines) {
  const takeWhile = (wanted) => {
    const end = lines.findIndex((line, index) => index > 0 && !wanted(line));
    return lines.splice(0, end < 0 ? lines.length : end);
  };
  const [line] = lines;
  const heading = /^(#{1,6})\s+(.*?)\s*#*$/.exec(line);
  if (heading) {
    lines.shift();
    return element(`h${heading[1].length}`, inline(heading[2]));
  }
  if (/^\s*```/.test(line)) {
    const code = takeWhile((next) => !/^\s*```\s*$/.test(next)).slice(1);
    lines.shift();
    return element('pre', [element('code', [code.join('\n')])]);
  }
  if (/^\s*([-*_])(?:\s*\1){2,}\s*$/.test(line)) {
    lines.shift();
    return element('hr');
  }
  if (/^\s*>/.test(line)) {
    const quoted = takeWhile((next) => /^\s*>/.test(next));
    return element('blockquote', blocks(quoted.map((next) => next.replace(/^\s*> ?/, ''))));
  }
  if (item.test(line)) return list(lines);
  if (line.includes('|') && /^[\s|:-]*-[\s|:-]*$/.test(lines[1] ?? '')) {
    const [head, , ...rows] = takeWhile((next) => next.includes('|'));
    const row = (text, cell) => element('tr', cells(text).map((content) => element(cell, content)));
    return element('table', [row(head, 'th'), ...rows.map((text) => row(text, 'td'))]);
  }
  return element('p', inline(takeWhile((next) => next.trim() && !startsBlock.test(next)).join('\n')));
}

// What is indented below an item belongs to it.
function list(lines) {
  const [, indent, number] = item.exec(lines[0]);
  const made = element(number ? 'ol' : 'ul', [], number ? { start: Number(number) } : {});
  for (let match; lines.length && (match = item.exec(lines[0])) && match[1].length === indent.length; ) {
    if (Boolean(match[2]) !== Boolean(number)) break;
    const box = (line) => line.replace(/^\[( |x)\](?= |$)/i, (_, mark) => (mark === ' ' ? '☐' : '☑'));
    const own = [box(lines.shift().slice(match[0].length))];
    const margin = new RegExp(`^\\s{0,${match[0].length}}`);
    const belongs = (line) => !line.trim() || /^\s*/.exec(line)[0].length > indent.length;
    while (lines.length && belongs(lines[0])) own.push(lines.shift().replace(margin, ''));
    const [first, ...rest] = blocks(own);
    made.append(element('li', first?.localName === 'p' ? [...first.childNodes, ...rest] : [first ?? '', ...rest]));
  }
  return made;
}

function blocks(lines) {
  const made = [];
  while (lines.length) {
    if (lines[0].trim()) made.push(block(lines));
    else lines.shift();
  }
  return made;
}

export const renderMarkdown = (text) => blocks(text.split(/\r?\n/));
