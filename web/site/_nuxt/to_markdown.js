// What people write, as Markdown that shows it line by line. They use its marks for headings, lists, quotes, tables,
// emphasis, links and code. Every other sign stands for itself, and so does each blank before a line. What is moved in
// by four of them is mostly code, and has no marks.
import { fence, item, rule, startsTable } from './markdown.js';

// Code and addresses stay as they are. Emphasis begins where a word does: "2*3*4" and "*.cpp" have none. Some scripts
// have no blanks between their words.
const code = String.raw`(?<!\x60)(?<ticks>\x60+)(?!\x60).+?(?<!\x60)\k<ticks>(?!\x60)`;
const unspaced = ['Han', 'Hiragana', 'Katakana', 'Hangul', 'Thai', 'Lao', 'Khmer', 'Myanmar'];
const spaced = `(?![${unspaced.map((script) => String.raw`\p{Script=${script}}`).join('')}])`;
const inWord = String.raw`${spaced}[\p{L}\p{N})\]_\\]`;
export const endsInWord = new RegExp(`${inWord}$`, 'u');
const emphasis =
  String.raw`(?<!${inWord})(?<mark>(?<!\*)(?:\*\*\*?|\*(?![.*]))|_(?!_)|~~)(?![\s)\],;:?])` +
  String.raw`(?<text>(?!\k<mark>)(?:[^\x60]{0,99}\x60[^\x60]+\x60){0,9}?[^\x60]{0,999}?)` +
  String.raw`(?<![\s([{/\\]|,(?!\k<mark>(?:\s|$)))\k<mark>(?![*~]|(?<=[^*][*_])${spaced}[\p{L}\p{N}_])`;
// "[a]: b" and "f[0](x)" are no links, "&lt;" no other sign.
const others = String.raw`[*_~<\\\x60]|\[(?!(?:[^\][]|\[[^\][]*\])*\]\((?:https?:|mailto:|tel:|/))|&(?=#?\w+;)`;
// Of addresses it makes links only where the host has a dot. In others it looks for its marks, but not right behind
// "://".
const host = String.raw`[a-z\d-]+(?:\.[a-z\d-]+)+(?=[/?#:]|[.,;!?)\]'"]*(?!\S))`;
const linked = String.raw`<https?://\S+|(?:https?://|\bwww\.)${host}\S*`;
const signs = new RegExp(String.raw`(?<kept>${code}|${linked})|(?<address>https?://\S+)|${emphasis}|${others}`, 'giu');
const signsInCode = new RegExp(String.raw`(${linked})|[*_~<\\\x60[&]`, 'gi');

function literally(line) {
  if (isCode(line)) return line.replace(signsInCode, (found, address) => address ?? `\\${found}`);
  return line.replace(signs, (found, ...more) => {
    const { kept, address, mark, text } = more.at(-1);
    if (address) return address.replace(/[*_~<\\`&]|:(?=\/\/)/g, '\\$&');
    return kept ?? (mark ? mark + literally(text) + mark : `\\${found}`);
  });
}

const isBlank = (line) => !line.trim();
const isIndented = (line) => /^\s/.test(line);
const isQuote = (line) => /^ {0,3}>(?![=\d])/.test(line); // ">5" is none

// How many columns stand before that place in a line.
function columnsBefore(end, line) {
  let width = 0;
  for (const sign of line.slice(0, end)) width += sign === '\t' ? 4 - (width % 4) : 1;
  return width;
}
const indentOf = (line) => columnsBefore(line.search(/\S|$/), line);
const isCode = (line) => indentOf(line) > 3;

function outdent(line, columns) {
  let start = 0;
  while (/^\s/.test(line.slice(start)) && columnsBefore(start, line) < columns) start += 1;
  return line.slice(start);
}

// Each of these takes the lines of one block off the front of `lines`, and writes it.

const takeWhile = (lines, wanted) => {
  const end = lines.findIndex((line, index) => index > 0 && !wanted(line, index));
  return lines.splice(0, end < 0 ? lines.length : end);
};

function takeFenced(lines) {
  const [, marks] = fence.exec(lines[0]);
  const indent = indentOf(lines[0]);
  const [first, ...content] = takeWhile(lines, (line) => !/^\s*`+\s*$/.test(line) || !line.includes(marks));
  lines.shift();
  return [first.trim(), ...content.map((line) => outdent(line, indent)), marks].join('\n');
}

function takeQuote(lines, depth) {
  const quoted = takeWhile(lines, isQuote).map((line) => line.replace(/^ *> ?/, ''));
  return asMarkdown(quoted.join('\n'), depth + 1).replace(/^/gm, '> ');
}

function takeTable(lines) {
  const row = (line) => literally(line.trim()).replace(/(?<!\\)\\\\\|/g, '\\|'); // "\|" is no end of a cell
  return takeWhile(lines, (line) => line.includes('|')).map(row).join('\n');
}

// What is moved in below an item belongs to it. Where the numbers don't go on there is another list, though some write
// "1." everywhere. To Markdown two in a row are one, unless their marks differ.
function takeList(lines, depth, before = '') {
  const [, signBefore] = /^\d+([.)])\s/.exec(before) ?? [];
  const items = [];
  let last;
  while (lines.length && !rule.test(lines[0])) {
    const [begin, , bullet, number, sign] = item.exec(lines[0]) ?? [];
    const goesOn = bullet ? bullet === last?.bullet : sign === last?.sign && [0, 1].includes(number - last.number);
    if (!begin || (last && !goesOn)) break;
    last = { bullet, number, sign };
    const indent = indentOf(lines[0]);
    const column = columnsBefore(begin.length, lines[0]);
    const isOwn = (line) => isBlank(line) || indentOf(line) > indent + (item.test(line) ? 1 : 0);
    const [first, ...more] = takeWhile(lines, isOwn);
    const [, box = '', text] = /^(\[[ xX]\](?: |$))?(.*)$/.exec(first.slice(begin.length));
    const common = Math.min(column + 3, ...more.filter((line) => !isBlank(line)).map(indentOf));
    const below = more.map((line) => outdent(line, Math.max(column, common)));
    const content = asMarkdown([text, ...below].join('\n'), depth + 1);
    const mark = bullet ?? number + (sign !== signBefore ? sign : sign === '.' ? ')' : '.');
    items.push(`${mark} ${box}${content.replace(/\n(?=.)/g, `\n${' '.repeat(mark.length + 1)}`)}`);
  }
  return items.join('\n');
}

const takeRule = (lines) => lines.shift().trim();

// Markdown takes no notice of the blanks before a line, unless the first one is a reference. Right behind that an
// address would be no link.
const keepIndent = (line) =>
  line.replace(/^ (?=https?:)/, '').replace(/^[ \t]/, (blank) => `&#${blank.charCodeAt()};`);

// A list would be moved out again, so within lines that are moved in themselves it stays as it is.
function takeText(lines) {
  let above = lines[0];
  const text = takeWhile(lines, (line, index) => {
    if (isBlank(line)) return true;
    const taker = takerAt(lines, index);
    const isText = !taker || (taker === takeList && isIndented(line) && isIndented(above));
    above = line;
    return isText;
  });
  const written = text.map((line, index) => {
    const breaks = line.trim() && text[index + 1]?.trim() ? '  ' : '';
    return keepIndent(literally(line.trimEnd())).replace(/^(?=[=>]|--?$)/, '\\') + breaks;
  });
  return written.join('\n').trimEnd();
}

// For the line that begins a block; none for mere text.
export function takerAt(lines, index) {
  const line = lines[index];
  if (isCode(line)) return undefined;
  if (fence.test(line)) return takeFenced;
  if (isQuote(line)) return takeQuote;
  if (rule.test(line)) return takeRule;
  if (item.test(line) && !/^\s*-\s*$/.test(line)) return takeList;
  return startsTable(line, lines[index + 1]) && takeTable;
}

// Deeper than anybody writes, all is text.
export function asMarkdown(text, depth = 0) {
  const lines = text.split('\n');
  const blocks = [];
  while (lines.length) {
    const taker = (depth < 50 && takerAt(lines, 0)) || takeText;
    if (isBlank(lines[0])) takeWhile(lines, isBlank);
    else blocks.push(taker(lines, depth, blocks.at(-1)));
  }
  return blocks.join('\n\n');
}
