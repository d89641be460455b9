// Quick capture: a small window to write something down in, from any program.
import { followWiki } from './bridge.js';
import { takeTitle, takeWriting } from './drafts.js';

const field = document.getElementById('capture');
const form = document.forms[0];

followWiki(
  takeWriting(form, {
    compose: () => takeTitle(field.value),
    saved: () => {
      form.querySelector('.kept').textContent = 'Saved to your wiki';
      setTimeout(() => window.close(), 900);
    },
  }),
);
addEventListener('keydown', (event) => {
  if (event.key === 'Escape' && !event.isComposing) window.close(); // what is written stays
});
