// Parts of a page as people write them in a draft, where signs have no backslashes.
import { endsInWord } from './to_markdown.js';

export const writtenType = 'text/x-pelora-written'; // beside what other programs take

// What begins with a new line leaves no more room above itself than it needs.
function inside(node) {
  const parts = [...node.childNodes].map(asWritten).filter(Boolean);
  return parts.map((part, index) => (parts[index + 1]?.startsWith('\n') ? part.trimEnd() : part)).join('');
}

// Marks stand right beside the words of a line, also when a blank was copied with these. In "H2O" they would be signs.
const marked = (mark) => (node) => {
  const isInWord = endsInWord.test(node.previousSibling?.data ?? '');
  return inside(node).replace(/\S(?:.*\S)?/g, (words, start) => (isInWord && !start ? words : mark + words + mark));
};
const [bold, italic] = [marked('**'), marked('*')];
const emphasis = (node) => (node.className === 'picture' ? `!${inside(node)}` : italic(node));

// Around code stand more of them than within.
function ticksAround(code, least) {
  const lengths = [...code.matchAll(/`+/g)].map(([run]) => run.length + 1);
  return '`'.repeat(Math.max(least, ...lengths));
}

function code({ textContent }) {
  const ticks = ticksAround(textContent, 1);
  return ticks + textContent + ticks;
}

function codeBlock({ textContent, firstChild }) {
  const ticks = ticksAround(textContent, 3);
  return `${ticks}${firstChild.className.replace('language-', '')}\n${textContent}\n${ticks}`;
}

function link(node) {
  const [text, href] = [inside(node), node.getAttribute('href').replaceAll(' ', '%20')];
  if (href === `mailto:${text}`) return text; // which becomes a link by itself
  return /^https?:\/\/(.*)/.exec(href)?.[1] === text ? href : `[${text}](${href})`;
}

const list = (node) => (node.parentNode?.localName === 'li' ? inside(node) : `\n${inside(node)}\n\n`);

function item(node) {
  const { localName, start, children } = node.parentNode;
  const sign = localName === 'ol' ? `${start + [...children].indexOf(node)}. ` : '- ';
  const content = inside(node).trim().replace(/\n(?=.)/g, `\n${' '.repeat(sign.length)}`);
  return content && `\n${sign}${content}`;
}

function row(node) {
  const cells = [...node.children].map((cell) => inside(cell).trim().replaceAll('|', '\\|').replaceAll('\n', ' '));
  const line = (parts) => `\n| ${parts.join(' | ')} |`;
  return line(cells) + (node.previousSibling ? '' : line(cells.map(() => '---')));
}

// What is chosen by three clicks ends within the next block, with nothing of it.
const block = (write) => (node) => node.textContent && `\n\n${write(node)}\n\n`;

const writers = {
  strong: bold,
  b: bold,
  em: emphasis,
  i: italic,
  s: marked('~~'),
  code,
  a: link,
  br: () => '\n',
  p: block(inside),
  ul: list,
  ol: list,
  li: item,
  input: ({ checked }) => (checked ? '[x]' : '[ ]'),
  table: block((node) => inside(node).trim()),
  tr: row,
  blockquote: block((node) => inside(node).trim().replace(/^/gm, '> ')),
  pre: block(codeBlock),
  hr: () => '\n\n---\n\n',
};
for (const level of [1, 2, 3, 4, 5, 6]) writers[`h${level}`] = block((node) => `${'#'.repeat(level)} ${inside(node)}`);

export const asWritten = (node) => writers[node.localName]?.(node) ?? node.data ?? inside(node);
