// Recognizes an answer which says that an app was built or changed. It only decides whether a true
// notice is shown, so a few common phrasings are enough.

const claims = [
  /\bapp(?:lication)? (?:is (?:now )?(?:ready|done|finished|updated|fixed)|has been (?:created|built|updated|changed|fixed))\b/i,
  /\bI(?:['’]ve| have)? (?:created|built|made|updated|changed|fixed)\b[^.!?\n]{0,60}\bapp(?:lication)?\b/i,
  /应用已经?(?:创建|做好|完成|更新|修改|修复)|应用(?:做|改|修)好了/,
  /已经?(?:[为帮][你您])?(?:创建|做好|完成|更新|修改|修复)[^。！？\n]{0,20}应用/,
];

export const claimsFinishedApp = (text: string): boolean =>
  claims.some((claim) => claim.test(text));
