// What people write, as Markdown that shows it line by line. They use its marks for lists, quotes, tables, emphasis,
// links and code. Every other sign stands for itself.
import { item, rule, startsTable } from './markdown.js';

// Code and addresses stay as they are. Emphasis begins where a word does: "2*3*4" and "*.cpp" have none.
const code = String.raw`(?<!\x60)(?<ticks>\x60+)(?!\x60).+?(?<!\x60)\k<ticks>(?!\x60)`;
const emphasis =
  String.raw`(?<![\p{L}\p{N})\]_\\])(?<mark>\*\*\*?|\*(?![.*])|_(?!_)|~~)(?![\s)\],;:?])` +
  String.raw`(?<text>(?!\k<mark>)(?:[^\x60]{0,99}\x60[^\x60]+\x60){0,9}?[^\x60]{0,999}?)` +
  String.raw`(?<![\s([{,/])\k<mark>(?![*~]|(?<=_)[\p{L}\p{N}_])`;
// "[a]: b" and "f[0](x)" are no links, "&lt;" no other sign.
const others = String.raw`[*_~<\\\x60]|\[(?!(?:[^\][]|\[[^\][]*\])*\]\((?:https?:|mailto:|/))|&(?=#?\w+;)`;
const signs = new RegExp(String.raw`(?<kept>${code}|<?https?://\S+)|${emphasis}|${others}`, 'giu');

const literally = (line) =>
  line.replace(signs, (found, ...more) => {
    const { kept, mark, text } = more.at(-1);
    return kept ?? (mark ? mark + literally(text) + mark : `\\${found}`);
  });

// What a line belongs to, by the one before it and the one behind it.
function kindOf(line, next, before) {
  if (!line.trim()) return /list|code/.test(before) ? before : '';
  if (/^(?: {4}|\t)/.test(line) && /^$|code/.test(before)) return 'code';
  if (rule.test(line)) return 'rule';
  if (/^\s*--?\s*$/.test(line)) return 'text'; // it would make a heading of the line above
  if (item.test(line) || (before === 'list' && /^\s/.test(line))) return 'list';
  if (startsTable(line, next) || (before === 'table' && line.includes('|'))) return 'table';
  return 'text';
}

const write = {
  '': (line) => line,
  code: (line) => line,
  rule: (line) => line,
  table: literally,
  list(line) {
    const [mark] = item.exec(line) ?? [''];
    const [, box, text] = /^(\[[ xX]\] )?(.*)$/.exec(line.slice(mark.length));
    return mark.replace(/(\S)\s+$/, '$1 ') + (box ?? '') + literally(text); // more blanks would make it code
  },
  text: (line) => literally(line.trimStart()).replace(/^(?=[=>]|--?\s*$)/, '\\'),
};

// To Markdown two numbered lists in a row are one, unless their marks differ. Where the numbers don't go on there is
// another list. Takes line by line, and gives each with its mark, and whether it begins such a list.
function separating() {
  let open = []; // the last item of each list, within one another
  return (line) => {
    const [, indent, , number, sign] = item.exec(line) ?? [];
    if (indent === undefined) return [line];
    const last = open.find((one) => one.indent === indent);
    open = open.filter((one) => one.indent.length < indent.length);
    if (!number) return [line];
    const goesOn = last?.sign === sign && [0, 1].includes(number - last.number); // some write "1." everywhere
    const other = last?.mark === '.' ? ')' : '.';
    const mark = goesOn ? last.mark : last ? other : sign;
    open.push({ indent, number, sign, mark });
    return [line.replace(/[.)]/, mark), last && !goesOn];
  };
}

// Lines of a list or table may go on with text, which a blank line keeps out of it.
function plain(text) {
  const lines = text.split('\n');
  let before = '';
  let separate = separating();
  const written = lines.map((line, index) => {
    const kind = kindOf(line, lines[index + 1], before);
    if (kind !== before) separate = separating();
    const [marked, isOther] = kind === 'list' ? separate(line) : [line];
    const isNext = kind !== before && (/list|table/.test(before) || /rule|table/.test(kind));
    const isApart = line.trim() && (isNext || isOther);
    before = kind;
    const breaks = kind !== 'code' && line.trim() && lines[index + 1]?.trim() ? '  ' : '';
    return (isApart ? '\n' : '') + write[kind](marked).trimEnd() + breaks;
  });
  return written.join('\n');
}

// ">5" is no quote.
const codeOrQuote = /(^[ \t]*```[^`\n]*$[^]*?(?:^[ \t]*```[ \t]*$|(?![^]))|(?:^ {0,3}>(?![=\d]).*(?:\n|$))+)/m;

// Each quote is a text of its own, up to a depth that nobody reaches.
const quote = (text, depth) =>
  `${asMarkdown(text.replace(/^ *> ?/gm, '').trimEnd(), depth + 1).replace(/^/gm, '> ')}\n\n`;

export function asMarkdown(text, depth = 0) {
  const write = (part, index) => {
    if (index % 2 === 0 || depth > 50) return plain(part);
    return /^ *>/.test(part) ? quote(part, depth) : part;
  };
  return text.split(codeOrQuote).map(write).join('');
}
