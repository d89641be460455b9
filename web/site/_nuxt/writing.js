// Writing something down, and saving it as a new document.
import { askTool, runTool, showFolderOf, syncNow } from './bridge.js';
import { drafts, dropDraft, isKept, keepDraft, readDraft, titleAndText } from './drafts.js';
import { element } from './markdown.js';
import { asMarkdown } from './to_markdown.js';
import { plainly } from './words.js';

async function create(title, text, space) {
  const { _meta: made } = await runTool('pelora_create_document', { title, markdown: asMarkdown(text), ...space });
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

// Takes a form for writing, one draft at a time. `space` gives a tool's argument for where the documents belong, and
// `saved` is told the draft's number, the document's and its title. `whenEmpty` gives what to say where nothing is
// written yet. Gives a function that shows a draft, and one that wants to know of each change in the state of the wiki.
export function takeWriting(form, { space = () => ({}), saved, whenEmpty = () => '' }) {
  const fields = [...form.querySelectorAll('textarea')]; // each bears the name of what it holds of a draft
  const [button, note, advice] = ['button', '.kept', '.advice'].map((part) => form.querySelector(part));
  const attempts = new Map(); // to save, by the draft's number: that it goes on, or why it has failed
  let shown; // the number of the draft in the form
  let isWell = false; // the wiki

  function refresh() {
    const draft = readDraft(shown);
    const isWritten = fields.some(({ name }) => draft[name].trim());
    const { isBusy = false, failure = isKept(shown) ? '' : 'This is too long to be kept here. Please save it soon.' } =
      attempts.get(shown) ?? {};
    for (const field of fields) {
      if (field.value !== draft[field.name]) field.value = draft[field.name];
      field.readOnly = isBusy;
    }
    button.disabled = isBusy || !isWritten;
    note.replaceChildren(isBusy ? 'Saving' : failure || (isWritten ? 'Kept on this computer' : whenEmpty()));
    note.classList.toggle('error', Boolean(failure));
    window.pelora.invoke('web_bundle_set_drafts', { exist: drafts().length > 0 }); // so that it starts with this page
  }

  async function save(event) {
    event?.preventDefault();
    if (button.disabled || button.hidden) return;
    const id = shown;
    const draft = readDraft(id);
    const [title, text] = titleAndText(draft);
    attempts.set(id, { isBusy: true });
    keepDraft(id, { tried: Date.now(), ...draft });
    try {
      const made = (draft.tried && (await findMade(title, text, draft.tried))) || (await create(title, text, space()));
      attempts.delete(id);
      const now = readDraft(id); // somebody may have gone on in another window
      if (now.title === draft.title && now.text === draft.text) dropDraft(id);
      refresh();
      saved(id, made, title);
    } catch (error) {
      syncNow().catch(() => {}); // what keeps a text from being saved concerns the whole wiki
      fail(id, `${plainly(error)} Your text stays here.`);
    }
  }

  addEventListener('drafts', refresh);
  form.addEventListener('submit', save);
  form.addEventListener('keydown', (event) => {
    if (['Enter', 's'].includes(event.key) && (event.ctrlKey || event.metaKey)) save(event);
  });
  form.addEventListener('input', () => {
    attempts.delete(shown);
    const written = fields.map(({ name, value }) => [name, value]);
    keepDraft(shown, { ...readDraft(shown), ...Object.fromEntries(written) });
  });

  const fail = (id, failure) => {
    attempts.set(id, { failure });
    refresh();
  };
  const show = (id) => {
    shown = id;
    refresh();
  };
  const update = ({ signed_in: isIn, sync_error: ailment, write_enabled: enabled, config_file: file }) => {
    const wasWell = isWell;
    isWell = Boolean(isIn && !ailment);
    if (isWell && !wasWell) {
      for (const [id, { failure }] of attempts) if (failure) attempts.delete(id); // for it may be over
      refresh();
    }
    if (!file) return; // no bridge: it was known before, or will be soon
    button.hidden = !enabled;
    advice.hidden = enabled;
    const [setting, path] = ['"write_enabled": true', file].map((part) => element('code', [part]));
    const rule = 'Saving to the wiki is switched off on this computer. To allow it, set ';
    const onclick = () => showFolderOf(file).catch((error) => fail(shown, plainly(error)));
    const open = element('button', ['Show the file'], { type: 'button', onclick });
    advice.replaceChildren(element('span', [rule, setting, ' in ', path, '.']), open);
  };
  return { show, update };
}
