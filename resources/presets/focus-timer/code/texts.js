const texts = {
  en: {
    title: 'Focus Timer',
    focus: 'Focus',
    shortBreak: 'Short break',
    longBreak: 'Long break',
    start: 'Start',
    pause: 'Pause',
    resume: 'Resume',
    reset: 'Reset',
    ready: 'Ready when you are',
    paused: 'Paused',
    until: 'Until',
    length: 'Length',
    minutes: 'min',
    week: 'Last 7 days',
    minutesToday: 'Minutes today',
    sessionsToday: 'Sessions today',
    minutesWeek: 'Minutes in total',
    focusDone: 'Well done. Time for a break.',
    breakDone: 'Your break is over.',
    failed: 'Something went wrong:',
  },
  'zh-CN': {
    title: '专注计时',
    focus: '专注',
    shortBreak: '短休息',
    longBreak: '长休息',
    start: '开始',
    pause: '暂停',
    resume: '继续',
    reset: '重置',
    ready: '准备好就开始吧',
    paused: '已暂停',
    until: '结束于',
    length: '时长',
    minutes: '分钟',
    week: '最近 7 天',
    minutesToday: '今日分钟',
    sessionsToday: '今日次数',
    minutesWeek: '合计分钟',
    focusDone: '做得好，休息一下吧。',
    breakDone: '休息结束了。',
    failed: '出错了：',
  },
};

export const t = (key) => texts[document.documentElement.lang][key];

/** Translates the page's fixed texts. */
export function setLocale(locale) {
  document.documentElement.lang = locale in texts ? locale : 'en';
  for (const element of document.querySelectorAll('[data-text]')) {
    element.textContent = t(element.dataset.text);
  }
}
