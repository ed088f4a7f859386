const get = (id) => document.getElementById(id);
const questions = (await kivostrell.storage.get('questions')).value ?? [];
let open = null;

const weigh = ({ reasons }, side) =>
  reasons.filter((reason) => reason.side === side).reduce((sum, { weight }) => sum + weight, 0);

function verdict(question) {
  const pro = weigh(question, 'for');
  const con = weigh(question, 'against');
  if (pro + con === 0) return 'Nothing on the scales yet';
  if (pro === con) return `Undecided, ${pro} to ${con}`;
  return pro > con ? `Rather yes, ${pro} to ${con}` : `Rather no, ${con} to ${pro}`;
}

function save() {
  kivostrell.storage.set('questions', questions);
  draw();
}

function element(tag, text, props = {}) {
  return Object.assign(document.createElement(tag), { textContent: text, ...props });
}

function draw() {
  get('all').hidden = open !== null;
  get('one').hidden = open === null;
  if (open) return drawQuestion();
  get('questions').replaceChildren(
    ...questions.map((question) => {
      const button = element('button', question.text, {
        onclick: () => {
          open = question;
          draw();
        },
      });
      button.append(element('small', verdict(question)));
      const item = element('li', '');
      item.append(button);
      return item;
    }),
  );
}

function drawQuestion() {
  get('title').textContent = open.text;
  for (const side of ['for', 'against']) {
    const total = weigh(open, side);
    get(`${side}-title`).textContent = `${side === 'for' ? 'For' : 'Against'}: ${total}`;
    const reasons = open.reasons.filter((reason) => reason.side === side);
    get(side).replaceChildren(
      ...reasons.map((reason) => {
        const item = element('li', '');
        const remove = element('button', 'Take back', { ariaLabel: `Take back: ${reason.text}` });
        remove.onclick = () => {
          open.reasons.splice(open.reasons.indexOf(reason), 1);
          save();
        };
        item.append(element('b', reason.weight), element('span', reason.text), remove);
        return item;
      }),
    );
  }
  const all = weigh(open, 'for') + weigh(open, 'against') || 1;
  const [left, right] = document.querySelectorAll('.scale i');
  left.style.width = `${(weigh(open, 'for') / all) * 100}%`;
  right.style.width = `${(weigh(open, 'against') / all) * 100}%`;
  get('verdict').textContent = verdict(open);
}

get('ask').onsubmit = (event) => {
  event.preventDefault();
  open = { text: event.target.text.value.trim(), reasons: [] };
  questions.unshift(open);
  event.target.reset();
  save();
};

get('add').onsubmit = (event) => {
  event.preventDefault();
  const form = event.target;
  const side = event.submitter?.value ?? 'for';
  open.reasons.push({ side, text: form.text.value.trim(), weight: Number(form.weight.value) });
  form.reset();
  form.text.focus();
  save();
};

get('back').onclick = () => {
  open = null;
  draw();
};

draw();
