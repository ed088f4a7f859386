const form = document.querySelector('form');
const container = document.querySelector('#courses');
const summary = document.querySelector('#summary');

const dayText = (date) => date.toLocaleDateString('sv');
const daysTo = (day) =>
  Math.round((new Date(`${day}T12:00`) - new Date(`${dayText(new Date())}T12:00`)) / 86400000);

let courses = (await kivostrell.storage.get('courses')).value ?? [];

// 今天已经看完的章节算进今天的量，这样点一下不会又多出任务。
function plan(course) {
  const today = dayText(new Date());
  const doneToday = course.log[today] ?? 0;
  const done = Object.values(course.log).reduce((sum, count) => sum + count, 0);
  const left = daysTo(course.exam);
  const studyDays = left - 1; // 今天到考前两天；考前一天总复习
  const remaining = course.chapters - (done - doneToday);
  const quota = studyDays > 0 ? Math.ceil(remaining / studyDays) : 0;
  return { today, left, done, quota, todo: Math.max(quota - doneToday, 0) };
}

function advice({ chapters }, { left, done, quota, todo }) {
  if (left < 0) return '已经考完了';
  if (left === 0) return '今天考试，加油！';
  if (left === 1) return '明天考试，今天总复习';
  if (done >= chapters) return '章节都看完了';
  return todo > 0 ? `今天还要看 ${todo} 章` : `今天的 ${quota} 章看完了`;
}

function render() {
  const sorted = courses.toSorted((a, b) => a.exam.localeCompare(b.exam));
  const total = courses.reduce((sum, course) => sum + plan(course).todo, 0);
  summary.textContent = !courses.length
    ? '先添加一门课。'
    : total
      ? `今天一共还要看 ${total} 章。`
      : '今天的任务完成了。';
  container.replaceChildren(
    ...sorted.map((course) => {
      const today = plan(course);
      const card = document.createElement('article');
      card.innerHTML = `<div><strong></strong><p>${advice(course, today)}</p><small>${course.exam} 考试，已看 ${today.done}/${course.chapters} 章</small></div>
        <button class="main">看完一章</button><button>删除</button><progress max="${course.chapters}" value="${today.done}"></progress>`;
      card.querySelector('strong').textContent = course.title;
      card.querySelector('progress').ariaLabel = `${course.title}的进度`;
      const [finish, remove] = card.querySelectorAll('button');
      finish.ariaLabel = `${course.title}看完一章`;
      finish.disabled = today.done >= course.chapters;
      finish.onclick = () => {
        course.log[today.today] = (course.log[today.today] ?? 0) + 1;
        save();
      };
      remove.ariaLabel = `删除${course.title}`;
      remove.onclick = () => {
        if (!confirm(`删除“${course.title}”吗？`)) return;
        courses = courses.filter((one) => one !== course);
        save();
      };
      return card;
    }),
  );
}

function save() {
  kivostrell.storage.set('courses', courses);
  render();
}

form.onsubmit = (event) => {
  event.preventDefault();
  const { title, exam, chapters } = Object.fromEntries(new FormData(form));
  courses.push({ title: title.trim(), exam, chapters: Number(chapters), log: {} });
  form.reset();
  save();
};

form.exam.min = dayText(new Date());
render();
