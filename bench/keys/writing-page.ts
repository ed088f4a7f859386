// The sample app with more kinds of fields to write into, none of which has an id.
import { samplePage } from '../restless-user/sample-page.ts';

export const WRITING_FIELDS = {
  title: 'input[aria-label=Title]',
  letter: '[contenteditable]',
  /** Keeps its text itself: `localStorage['ui.board']`. */
  board: 'canvas',
};

const fields = `<input aria-label="Title" value="Draft: ">
<div contenteditable role="textbox" aria-label="Letter" style="white-space: pre-wrap; border: 1px solid">Dear friend, </div>
<canvas tabindex="0" aria-label="Board" width="600" height="30" style="border: 1px solid"></canvas>
<script>
  document.querySelector('canvas').onkeydown = ({ key, ctrlKey }) => {
    if (ctrlKey) return;
    const text = localStorage.getItem('ui.board') ?? '';
    if (key === 'Backspace') localStorage.setItem('ui.board', text.slice(0, -1));
    if (key.length === 1) localStorage.setItem('ui.board', text + key);
  };
</script>
<ol id="list">`;

export const writingPage = (name: string) => samplePage(name).replace('<ol id="list">', fields);
