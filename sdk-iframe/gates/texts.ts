// The steps that a planned run reports, and why it cannot go on without its ledger.
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';

const progress = defineTexts({
  prepare: { en: "Preparing the app's workspace", zh: '准备应用工作区' },
  check: { en: 'Validating, packing and checking the app', zh: '验证、打包并检查应用' },
  install: { en: 'Installing to the local app library', zh: '安装到本地应用库' },
  written: {
    en: "The app's files are written and wait for the install and its test",
    zh: '应用文件已生成，等待宿主安装和自测',
  },
  deliver: { en: 'Installing and testing the app', zh: '正在安装应用并自测' },
  update: { en: 'Updating and testing the app', zh: '正在更新应用并自测' },
  compact: { en: 'Summarizing the conversation to go on', zh: '正在整理上下文继续处理' },
});
export type ProgressStep = keyof typeof progress;

const ledger = defineTexts({
  notWritten: {
    en: "The record of the run's checks could not be written, so the install was stopped.",
    zh: '创建证据链写入失败，本次安装已停止。',
  },
});

export const createGateTranslator = (locale: Locale) =>
  createTranslator({ progress, ledger }, () => locale);
