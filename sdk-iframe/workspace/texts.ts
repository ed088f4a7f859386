// What both kinds of run say about changes that could not be delivered.
import { defineTexts } from '../../contracts/texts/translator.ts';

export const unfinishedWorkTexts = defineTexts({
  workKept: {
    en: '· Going on with the unfinished changes of the last run',
    zh: '· 接着上一次没有完成的改动继续',
  },
  workReplaced: {
    en: '· The unfinished changes of the last run were undone; this starts from the installed app',
    zh: '· 上一次没有完成的改动已撤销，这次从已安装的版本开始',
  },
  appChanged: {
    en: 'The app was changed in the meantime, so this change was not installed. Send the request again to make it in the new version.',
    zh: '应用在这期间被改过了，所以这次的改动没有安装。再发一次需求，我会在新的版本上修改。',
  },
});
