// What a script for a web page holds: the texts that it could send, and those among them that it enters there.
import { type AnyNode, type Expression, type Function as FunctionNode, parse } from 'acorn';

interface ScriptTexts {
  /** All of them: a page can replace any function that the script calls. */
  texts: string[];
  /** Without those that only find or compare something, and those that only the agent gets as an answer. */
  entered: string[];
  /** The rest of the script. */
  code: string;
}

const finding =
  /^(querySelector(All)?|getElements?By\w+|closest|matches|\w*Event|includes|startsWith|endsWith|indexOf|match|test)$/;

export function textsOf(script: string): ScriptTexts {
  const program = parseScript(script);
  if (!program) return { texts: [script], entered: [script], code: '' };
  const texts: string[] = [];
  const entered: string[] = [];
  let code = '';
  let codeStart = 0;
  const answers = new Set(program.body.slice(-1).flatMap(answersOf));
  const visit = (node: AnyNode, isEntered: boolean): void => {
    const text = textIn(node);
    const isKept = isEntered && !answers.has(node);
    if (text !== undefined) {
      texts.push(text);
      if (isKept) entered.push(text);
      code += `${script.slice(codeStart, node.start)} `;
      codeStart = node.end;
    }
    for (const child of childrenOf(node)) visit(child, isKept && !onlyFinds(node, child));
  };
  visit(program, true);
  return { texts, entered, code: code + script.slice(codeStart) };
}

function parseScript(script: string) {
  try {
    return parse(script, {
      ecmaVersion: 'latest',
      allowAwaitOutsideFunction: true,
      allowReturnOutsideFunction: true,
    });
  } catch {
    return undefined;
  }
}

function textIn(node: AnyNode): string | undefined {
  if (node.type === 'TemplateElement') return node.value.cooked ?? node.value.raw;
  if (node.type !== 'Literal') return undefined;
  return typeof node.value === 'string' ? node.value : node.regex?.pattern;
}

/** In the order of the script. */
const childrenOf = (node: AnyNode): AnyNode[] =>
  Object.values(node)
    .flat()
    .filter((value): value is AnyNode => typeof value?.type === 'string')
    .sort((one, other) => one.start - other.start);

function onlyFinds(node: AnyNode, child: AnyNode): boolean {
  if (node.type === 'BinaryExpression') return /^[!=]==?$/.test(node.operator);
  if (node.type !== 'CallExpression' && node.type !== 'NewExpression') return false;
  const { callee } = node;
  const name = callee.type === 'MemberExpression' ? callee.property : callee;
  return child !== callee && name.type === 'Identifier' && finding.test(name.name);
}

/** The parts of a statement or value that are, or make up, what the script answers. */
function answersOf(node: AnyNode | null | undefined): AnyNode[] {
  switch (node?.type) {
    case 'ExpressionStatement':
      return answersOf(node.expression);
    case 'ReturnStatement':
    case 'AwaitExpression':
      return answersOf(node.argument);
    case 'ConditionalExpression':
      return [node.consequent, node.alternate].flatMap(answersOf);
    case 'SequenceExpression':
      return answersOf(node.expressions.at(-1));
    case 'ObjectExpression':
      return node.properties.flatMap((one) =>
        one.type === 'Property' ? answersOf(one.value) : [],
      );
    case 'CallExpression':
      return isFunction(node.callee) ? returnedBy(node.callee) : [];
    case 'Literal':
      return [node];
    case 'TemplateLiteral':
      return node.quasis;
    default:
      return [];
  }
}

const isFunction = (node: AnyNode): node is FunctionNode & Expression =>
  /^(ArrowFunction|Function)Expression$/.test(node.type);

function returnedBy({ body }: FunctionNode): AnyNode[] {
  const returnsIn = (node: AnyNode): AnyNode[] =>
    node.type === 'ReturnStatement'
      ? answersOf(node)
      : /Function/.test(node.type)
        ? []
        : childrenOf(node).flatMap(returnsIn);
  return body.type === 'BlockStatement' ? returnsIn(body) : answersOf(body);
}
