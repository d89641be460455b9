// What people write is kept on this computer with every key, and goes only when the wiki has it.
import { askTool, runTool, showFolderOf, syncNow } from './bridge.js';
import { element, item } from './markdown.js';
import { plainly } from './words.js';

const keyOf = (field) => `pelora.${field.id}`;

const isKept = (field) => field.value === (localStorage.getItem(keyOf(field)) ?? '');

// Fills a field with what was written in it last. Two windows with the same one show the same.
function keep(field, changed) {
  field.value = localStorage.getItem(keyOf(field)) ?? '';
  field.addEventListener('input', () => {
    try {
      if (field.value) localStorage.setItem(keyOf(field), field.value);
      else localStorage.removeItem(keyOf(field));
    } catch {
      // There is no room for so much, and isKept() tells.
    }
    changed();
  });
  addEventListener('storage', ({ key, newValue }) => {
    if (key !== keyOf(field)) return;
    field.value = newValue ?? '';
    changed();
  });
}

// Markdown would leave out or change some of what people write, and join the lines of a paragraph.
function takenLiterally(text) {
  const special = /(`+[^`\n]*`+|https?:\/\/\S+)|\\|__+|\[(?=[^\][\n]+\]:)/g; // but not in code and addresses
  return text.replace(special, (found, kept) => kept ?? found.replace(/./g, '\\$&'));
}

function withLineBreaks(text) {
  let inList = false;
  const lines = text.split('\n').map((line) => {
    const isItem = item.test(line);
    const endsList = inList && !isItem && /^\S/.test(line);
    inList = isItem || (inList && !endsList);
    return endsList ? `\n${line}` : line;
  });
  return lines.join('\n').replace(/(\S)[ \t]*\n(?=.*\S)/g, '$1  \n');
}

// The Markdown that shows what was written, line by line. Code stays as it is.
export const asMarkdown = (text) =>
  text
    .split(/(^[ \t]*```[^]*?(?:^[ \t]*```[ \t]*$|(?![^])))/m)
    .map((part, index) => (index % 2 ? part : withLineBreaks(takenLiterally(part))))
    .join('');

// The first line of a text is its title, with or without Markdown's mark for it. Of a whole paragraph only the
// beginning is, and the text keeps all of it.
export function takeTitle(text) {
  const all = text.trim();
  const [first, ...rest] = all.split('\n');
  const title = first.replace(/^#+\s+/, '');
  if (title.length <= 80) return [title, rest.join('\n').trim()];
  return [`${/^.{1,79}(?!\S)|^.{79}/u.exec(title)[0].trimEnd()}…`, all];
}

// Of the document that is being written in the main window; empty when none is.
export function draftTitle() {
  const [title, text] = ['pelora.title', 'pelora.text'].map((key) => localStorage.getItem(key) ?? '');
  return title.trim() || takeTitle(text)[0];
}

// Whether there is a text that the wiki doesn't have, here or in Quick capture.
export const hasDraft = () => Boolean(draftTitle() || localStorage.getItem('pelora.capture')?.trim());

async function create(title, text) {
  const { _meta: made } = await runTool('pelora_create_document', { title, markdown: asMarkdown(text) });
  return made.id;
}

const wording = (text) => text.replace(/[^\p{L}\p{N}]+/gu, ''); // the wiki sets marks and spaces its own way

// The number of a document that an earlier attempt has made, although the answer never came.
async function findMade(title, text, tried) {
  await syncNow();
  const earliest = tried - 300_000; // the service's clock may differ
  for (const { id, title: name, updated } of await askTool('pelora_list_recent', { limit: 20 })) {
    if (name !== title || new Date(updated) < earliest) continue;
    const { _meta: found } = await runTool('pelora_read_doc', { id });
    if (wording(found.body) === wording(text)) return id;
  }
}

// Lets people write in a form and save that as a new document. `compose` gives its title and text, and `saved` is
// told its number and title. Gives a function that wants to know of each change in the state of the wiki.
export function takeWriting(form, { compose, saved }) {
  const fields = [...form.querySelectorAll('textarea')];
  const [button, note, advice] = ['button', '.kept', '.advice'].map((part) => form.querySelector(part));
  let saving = false;
  let tried; // when saving failed first

  const tell = (text, failed = false) => {
    note.textContent = text;
    note.classList.toggle('error', failed);
  };
  const update = () => {
    const written = fields.some(({ value }) => value.trim());
    button.disabled = saving || !written;
    if (fields.every(isKept)) tell(written ? 'Kept on this computer' : '');
    else tell('This is too long to be kept here. Please save it soon.', true);
    window.pelora.invoke('web_bundle_set_drafts', { exist: hasDraft() }); // so that it starts with this page again
  };
  const hold = (on) => {
    saving = on;
    for (const field of fields) field.readOnly = on;
    update();
  };

  async function save(event) {
    event?.preventDefault();
    if (button.disabled || button.hidden) return;
    const [title, text] = compose();
    const sent = fields.map(({ value }) => value);
    hold(true);
    tell('Saving');
    const now = Date.now();
    try {
      const id = (tried && (await findMade(title, text, tried))) || (await create(title, text));
      tried = undefined;
      for (const [index, field] of fields.entries()) {
        if (field.value !== sent[index]) continue; // somebody has gone on in another window
        field.value = '';
        localStorage.removeItem(keyOf(field));
      }
      hold(false);
      saved(id, title);
    } catch (error) {
      tried ??= now;
      syncNow().catch(() => {}); // what keeps a text from being saved concerns the whole wiki
      hold(false);
      tell(`${plainly(error)} Your text stays here.`, true);
    }
  }

  for (const field of fields) keep(field, update);
  update();
  form.addEventListener('submit', save);
  form.addEventListener('keydown', (event) => {
    if (['Enter', 's'].includes(event.key) && (event.ctrlKey || event.metaKey)) save(event);
  });

  return ({ write_enabled: enabled, config_file: file }) => {
    if (!file) return; // no bridge: it was known before, or will be soon
    button.hidden = !enabled;
    advice.hidden = enabled;
    const [setting, path] = ['"write_enabled": true', file].map((part) => element('code', [part]));
    const rule = 'Saving to the wiki is switched off on this computer. To allow it, set ';
    const onclick = () => showFolderOf(file).catch((error) => tell(plainly(error), true));
    const show = element('button', ['Show the file'], { type: 'button', onclick });
    advice.replaceChildren(element('span', [rule, setting, ' in ', path, '.']), show);
  };
}
