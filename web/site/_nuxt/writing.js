// Writing something down, and saving it as a new document.
import { writtenType } from './as_written.js';
import { findMade, runTool, showFolderOf, stateOfWiki, syncNow } from './bridge.js';
import { drafts, isKept, keepDraft, owner, readDraft, tidyAway, titleAndText, troubleWith } from './drafts.js';
import './late_keys.js';
import { element } from './markdown.js';
import { asMarkdown } from './to_markdown.js';
import { plainly } from './words.js';

// Whether the service can't have taken a text: it has said so, or was never asked.
const refusal =
  /HTTP (?!50[24])[345]|signed in|sign-in has expired|disabled|no space|^markdown: |refused$|host not found|no route|unreachable|can't (?:connect|be reached)/;

// The texts of a draft that the wiki may have by now, the last one first. Earlier versions kept one.
const triedOf = (id) => [readDraft(id).tried ?? []].flat();

function isAsTried(draft, tried) {
  const [title, text] = titleAndText(draft);
  return title === tried.title && text === tried.text;
}

// What attempts to save a draft have made, as far as this computer knows, and the one that has.
async function findTried(attempts) {
  for (const tried of attempts) {
    const made = await findMade(tried.title, asMarkdown(tried.text), tried.change);
    if (made.id) return { ...made, tried };
  }
  return {};
}

// Saves a draft, and gives its document's number. One that an earlier attempt has made gets what was written since.
async function saveDraft(id, space) {
  const [draft, account, before] = [readDraft(id), owner(), triedOf(id)];
  const { account: present, last_change: change } = await stateOfWiki();
  if (account && present && account !== present) throw new Error('another workspace is open now');
  const create = ({ title, text }) =>
    runTool('pelora_create_document', { title, markdown: asMarkdown(text), draft: id, ...space });
  // The first attempt may have made a document that isn't in the copy yet. Then the service only tells that one again.
  if (before.length && !(await findTried(before)).id) {
    await create(before.at(-1)).catch((error) => {
      if (!refusal.test(error.message)) throw error;
    });
  }
  const { id: made, version, tried } = await findTried(before);
  if (made && isAsTried(draft, tried)) return made;

  // From here on the wiki may have the text, whatever is heard of it.
  const keepTried = (all) => keepDraft(id, { ...readDraft(id), tried: all });
  const [title, text] = titleAndText(draft);
  if (!before.some((one) => isAsTried(draft, one))) keepTried([{ title, text, change }, ...before]);
  try {
    if (!made) return (await create({ title, text }))._meta.id;
    await runTool('pelora_update_document', { id: made, version, title, markdown: asMarkdown(text), shorter: true });
    return made;
  } catch (error) {
    if (refusal.test(error.message)) keepTried(before);
    throw error;
  }
}

// The middle button pastes what is selected somewhere, but the event has what was copied: the web view knows better.
let isMiddle = false;
for (const name of ['mousedown', 'keydown']) {
  addEventListener(name, ({ button }) => (isMiddle = button === 1), { capture: true });
}
addEventListener('paste', (event) => isMiddle && event.stopImmediatePropagation(), { capture: true });

// What comes from a page keeps its lists and tables. As text, the web view would insert it line by line, and a long
// page take half a minute.
addEventListener('paste', (event) => {
  const { activeElement: field } = document;
  const written = event.clipboardData.getData(writtenType);
  if (!written || event.defaultPrevented || !field.matches('#text, #capture')) return;
  event.preventDefault();
  document.execCommand('insertHTML', false, element('pre', [written]).outerHTML);
  field.blur();
  field.focus(); // scrolls to the caret
});

// Takes a form for writing, one draft at a time. `space` gives a tool's argument for where the documents belong, and
// `saved` is told the draft's number, the document's and its title. `whenEmpty` gives what to say where nothing is
// written yet. Whoever takes `notes` begins the next one while the last is being saved. Gives a function that shows a
// draft, and one that wants to know of each change in the state of the wiki.
export function takeWriting(form, { space = () => ({}), saved, whenEmpty = () => '', notes = false }) {
  const fields = () => [...form.querySelectorAll('textarea')]; // each bears the name of what it holds of a draft
  const [button, note, advice] = ['button', '.kept', '.advice'].map((part) => form.querySelector(part));
  const attempts = new Map(); // to save, by the draft's number: that one goes on, or what has become of it
  let shown; // the number of the draft in the form
  let isWell = false; // the wiki

  function refresh() {
    const draft = readDraft(shown);
    const isWritten = fields().some(({ name }) => draft[name].trim());
    const { isBusy, success, failure = troubleWith(shown) } = attempts.get(shown) ?? {};
    for (const field of fields()) if (field.value !== draft[field.name]) field.value = draft[field.name];
    button.disabled = isBusy || !isWritten;
    const place = isKept(shown) ? 'Kept on this computer' : ''; // which takes a moment
    const says = isBusy ? 'Saving' : failure || success || (isWritten ? place : whenEmpty());
    if (note.textContent !== says) note.replaceChildren(says); // with every key only what changes is drawn anew
    note.classList.toggle('error', Boolean(failure));
  }

  async function save(event) {
    event?.preventDefault();
    if (button.hidden) return fail(shown, plainly('write tools are disabled'));
    if (button.disabled) return;
    const [id, account] = [shown, owner()];
    const draft = readDraft(id);
    attempts.set(id, { isBusy: true });
    keepDraft(id, draft); // from now on it is this window's, wherever it was written
    try {
      const made = await saveDraft(id, space());
      attempts.delete(id);
      if (account && account !== owner()) return; // who comes back to it finds the document
      const now = readDraft(id);
      const goesOn = now.title !== draft.title || now.text !== draft.text;
      if (goesOn && !(notes && now.text.startsWith(draft.text))) { // who goes on writing saves it again
        attempts.set(id, { success: 'Saved, but for what you have written since' });
        return refresh();
      }
      keepDraft(id, { title: '', text: now.text.slice(draft.text.length).trimStart() });
      saved(id, made, titleAndText(draft)[0]);
    } catch (error) {
      syncNow().catch(() => {}); // what keeps a text from being saved concerns the whole wiki
      fail(id, `${plainly(error)} ${troubleWith(id) || 'Your text stays here.'}`);
    }
  }

  // The wiki may have a text although nobody heard of it, as when its window was closed at once.
  async function dropSaved() {
    for (const { id, title } of drafts()) {
      if (attempts.get(id)?.isBusy) continue;
      const { id: made, tried } = await findTried(triedOf(id));
      if (!made || attempts.get(id)?.isBusy || !isAsTried(readDraft(id), tried)) continue;
      attempts.delete(id);
      tidyAway(id);
      if (id === shown) saved(id, made, title);
    }
  }

  // Ctrl+Z takes back a word, or what was deleted at once. By itself the web view would take back all that was written
  // since the caret was moved. A step begins with the key: an input is told when the last step has it already.
  const beginStep = ({ target: field }) => field.setSelectionRange?.(field.selectionStart, field.selectionEnd);
  let lastKey = '';
  form.addEventListener('compositionstart', beginStep);
  form.addEventListener('keydown', (event) => {
    const { key, isComposing } = event;
    if (!isComposing && key !== lastKey && [' ', 'Enter', 'Backspace', 'Delete'].includes(key)) beginStep(event);
    lastKey = key;
  });
  form.addEventListener('paste', ({ clipboardData: { files, types } }) => {
    const isPicture = files.length && !types.includes('text/plain');
    if (isPicture && !attempts.get(shown)?.isBusy) fail(shown, 'Only text is kept here. Pictures can be added once this is in your wiki.');
  });
  addEventListener('drafts', refresh);
  form.addEventListener('submit', save);
  addEventListener('keydown', (event) => {
    const isMeant = !event.defaultPrevented && form.checkVisibility({ visibilityProperty: true });
    if (isMeant && event.key === 'Enter' && (event.ctrlKey || event.metaKey)) save(event);
  });
  form.addEventListener('input', () => {
    if (!attempts.get(shown)?.isBusy) attempts.delete(shown);
    const written = fields().map(({ name, value }) => [name, value]);
    keepDraft(shown, { ...readDraft(shown), ...Object.fromEntries(written) });
  });

  const fail = (id, failure) => {
    attempts.set(id, { failure });
    refresh();
  };
  const show = (id) => {
    // Whoever takes back the last keys has them back in their field, though it may show another draft by then.
    if (id !== shown) for (const field of fields()) field.replaceWith(field.cloneNode());
    shown = id;
    refresh();
  };
  const update = ({ signed_in: isIn, sync_error: ailment, write_enabled: enabled, config_file: file }) => {
    const wasWell = isWell;
    isWell = Boolean(isIn && !ailment);
    if (isWell && (!wasWell || (enabled && button.hidden))) {
      for (const [id, { failure }] of attempts) if (failure) attempts.delete(id); // for it may be over
      refresh();
    }
    if (isIn) dropSaved().catch(() => {}); // when the bridge has ended, that is told next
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
