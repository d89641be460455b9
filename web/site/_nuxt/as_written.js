// Parts of a page as people write them in a draft, where signs have no backslashes; see to_markdown.js.
export const writtenType = 'text/x-pelora-written'; // beside what other programs take

const marks = { strong: '**', b: '**', em: '*', i: '*', s: '~~', code: '`' };

const inside = (node) => [...node.childNodes].map(asWritten).join('');

function link(node) {
  const [text, href] = [inside(node), node.getAttribute('href')];
  if (href === `mailto:${text}`) return text; // which becomes a link by itself
  return /^https?:\/\/(.*)/.exec(href)?.[1] === text ? href : `[${text}](${href})`;
}

function item(node) {
  const { localName, start, children } = node.parentNode;
  const sign = localName === 'ol' ? `${start + [...children].indexOf(node)}. ` : '- ';
  return `${sign}${inside(node).trim().replace(/\n(?=.)/g, `\n${' '.repeat(sign.length)}`)}\n`;
}

function row(node) {
  const cells = [...node.children].map((cell) => inside(cell).trim().replaceAll('|', '\\|').replaceAll('\n', ' '));
  const line = (parts) => `| ${parts.join(' | ')} |\n`;
  return line(cells) + (node.previousSibling ? '' : line(cells.map(() => '---')));
}

const writers = {
  a: link,
  li: item,
  tr: row,
  br: () => '\n',
  hr: () => '\n---\n\n',
  p: (node) => `${node.parentNode?.localName === 'li' ? '\n\n' : ''}${inside(node)}\n\n`,
  ul: (node) => `\n${inside(node)}\n`,
  ol: (node) => `\n${inside(node)}\n`,
  table: (node) => `${inside(node)}\n`,
  pre: ({ textContent }) => `\n\`\`\`\n${textContent}\n\`\`\`\n\n`,
  blockquote: (node) => `${inside(node).trim().replace(/^/gm, '> ')}\n\n`,
  input: ({ checked }) => (checked ? '[x]' : '[ ]'),
};

export function asWritten(node) {
  const { localName: name, data = '' } = node;
  if (writers[name]) return writers[name](node);
  if (marks[name]) return marks[name] + inside(node) + marks[name];
  const [, level] = /^h(\d)$/.exec(name) ?? [];
  if (level) return `${'#'.repeat(level)} ${inside(node)}\n\n`;
  return name ? inside(node) : data;
}
