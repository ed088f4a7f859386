// The rule documents that need no file. `resources/rule-docs` adds to them and overrides them.
import { PRESET_SCOPES, SCOPES } from '../../contracts/debug/inspect.ts';

const presets = Object.keys(PRESET_SCOPES).join(', ');

export const BUILTIN_DOCS: Record<string, { en: string; zh: string }> = {
  KIVO_SANDBOX_EVAL_FORBIDDEN: {
    en: `# KIVO_SANDBOX_EVAL_FORBIDDEN
Evaluating strings as code (eval, new Function) is forbidden in the .kivo app sandbox.

**Why:** It opens the app to code injection and breaks the content security policy.

**Fix:** Parse data with JSON.parse, and pick dynamic behaviour from an explicit table of handlers.

**Bad:**
\`\`\`js
eval(action + '()');
\`\`\`

**Good:**
\`\`\`js
const handlers = { save, reset };
handlers[action]?.();
\`\`\``,
    zh: `# KIVO_SANDBOX_EVAL_FORBIDDEN
.kivo 应用沙箱禁止把字符串当作代码执行（eval、new Function）。

**原因：** 这会带来代码注入风险，并违反内容安全策略。

**修复：** 用 JSON.parse 解析数据，用显式的处理函数表实现动态行为。`,
  },
  KIVO_RENDER_ERROR: {
    en: `# KIVO_RENDER_ERROR
The app's HTML raised script errors while rendering.

**Fix:**
1. Read the errors in the console scope of inspect.
2. Isolate the failing script with the render validation of check.`,
    zh: `# KIVO_RENDER_ERROR
应用的 HTML 在渲染时出现脚本错误。

**修复：**
1. 在 inspect 的 console 范围中查看错误。
2. 用 check 的 render 校验定位出错的脚本。`,
  },
  KIVO_VALIDATE_SYNTAX: {
    en: `# KIVO_VALIDATE_SYNTAX
HTML or script syntax validation failed.

**Why:** Usually an unclosed tag, a missing semicolon or invalid JSON inside a script.

**Fix:** Correct the errors at the reported lines.`,
    zh: `# KIVO_VALIDATE_SYNTAX
HTML 或脚本的语法校验失败。

**原因：** 通常是标签未闭合、缺少分号，或脚本中的 JSON 无效。

**修复：** 按报告的行号改正错误。`,
  },
  TARGET_NOT_FOUND: {
    en: `# TARGET_NOT_FOUND (simulate)
The selector or text matched no element when the step ran.

**Fix:**
1. Verify the selector with the dom scope of inspect.
2. Put a wait step for the selector before click or type.
3. If the element is in a nested frame, pass the frame's id as frameId.`,
    zh: `# TARGET_NOT_FOUND（simulate）
执行该步骤时，选择器或文本没有匹配到任何元素。

**修复：**
1. 用 inspect 的 dom 范围核对选择器。
2. 在 click 或 type 之前加一个等待该选择器的 wait 步骤。
3. 元素位于嵌套框架中时，传入 frameId。`,
  },
  HIT_TEST_OCCLUDED: {
    en: `# HIT_TEST_OCCLUDED (simulate)
Another element covers the target at the click point.

**Fix:**
1. Scroll the target into view first, or target the covering element.
2. Check the stacking order (z-index).`,
    zh: `# HIT_TEST_OCCLUDED（simulate）
目标在点击位置被另一个元素遮挡。

**修复：**
1. 先把目标滚动到可见区域，或改为操作遮挡它的元素。
2. 检查层叠顺序（z-index）。`,
  },
  POINTER_EVENTS_NONE: {
    en: `# POINTER_EVENTS_NONE (simulate)
The target or one of its ancestors has pointer-events: none and cannot be clicked.

**Fix:** Remove the declaration, or target a child that receives pointer events.`,
    zh: `# POINTER_EVENTS_NONE（simulate）
目标或其祖先元素设置了 pointer-events: none，无法点击。

**修复：** 去掉该样式，或改为操作能接收指针事件的子元素。`,
  },
  TARGET_DISABLED: {
    en: `# TARGET_DISABLED (simulate)
The target is a disabled control, so a click has no effect.

**Fix:**
1. First do what enables it, such as filling in the form.
2. If it should be enabled by now, look for the condition that disables it.`,
    zh: `# TARGET_DISABLED（simulate）
目标是已禁用的控件，点击不会有任何效果。

**修复：**
1. 先完成启用它所需的操作，例如填写表单。
2. 如果它此时本应可用，检查使它禁用的条件。`,
  },
  MISSING_SCOPES: {
    en: `# MISSING_SCOPES (inspect)
Inspect needs at least one scope or a preset.

**Available presets:** ${presets}

**Available scopes:** ${SCOPES.join(', ')}

**Quick start:** Use { "preset": "triage" } for a general diagnosis.`,
    zh: `# MISSING_SCOPES（inspect）
inspect 至少需要一个范围或一个预设。

**可用预设：** ${presets}

**可用范围：** ${SCOPES.slice(0, 6).join(', ')}…

**快速开始：** 一般诊断请用 { "preset": "triage" }。`,
  },
  SELECTOR_AMBIGUOUS: {
    en: `# SELECTOR_AMBIGUOUS (simulate)
The selector matched several elements, and the first one was used.

**Fix:** Make it more specific: an id, :nth-child() or a unique data attribute.`,
    zh: `# SELECTOR_AMBIGUOUS（simulate）
选择器匹配到多个元素，已使用第一个。

**修复：** 让选择器更具体：使用 id、:nth-child() 或唯一的 data 属性。`,
  },
};
