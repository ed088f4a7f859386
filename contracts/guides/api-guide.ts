// The agents' reference of bridge calls and shared libraries, generated so that it cannot drift.
import { z } from 'zod';
import { isRecord } from '../records.ts';
import { SHARED_LIBRARY_REGISTRY, type SharedLibraryEntry } from '../shared-libs/registry.ts';
import { type BridgeCall, capabilityFor, listBridgeCalls } from './bridge-calls.ts';

export function renderApiGuide(): string {
  return `# What an app's page can call

Every call returns a promise. A refused or failed call does not throw: it resolves with \`{ __error, message }\`. The capability in brackets must stand in the manifest. \`?\` marks what may be left out.

${listBridgeCalls().filter(isLastAlias).map(describeCall).join('\n')}

# Ready-made libraries

Name them in the manifest, as in \`"shared_libs": ["dayjs"]\`. Their globals are there before the app's code runs: write no script element and no import for them.

| id | version | globals | notes |
|---|---|---|---|
${Object.values(SHARED_LIBRARY_REGISTRY).map(describeLibrary).join('\n')}
`;
}

/** Most members of a connector have a flat and a grouped name; the guide needs only one. */
function isLastAlias({ member, definition }: BridgeCall, index: number, calls: BridgeCall[]) {
  return !member.startsWith('connectors.') || calls[index + 1]?.definition !== definition;
}

function describeCall(call: BridgeCall): string {
  const { member, definition, requirements } = call;
  const capabilities = capabilityFor(call) ?? requirements.map(([first]) => first).join(' and ');
  const reply = describeType(toJsonSchema(definition.reply));
  const signature = `\`kivostrell.${member}(${describeArguments(call)})\` → \`${reply}\``;
  return `- ${signature}${capabilities && ` [${capabilities}]`}. ${definition.description}`;
}

function describeArguments({ argumentFields, definition }: BridgeCall): string {
  const payload = toJsonSchema(definition.payload);
  const fields = fieldsOf(payload);
  if (argumentFields.length === 0) return describeType(payload).replace(/^\{\}$/, '');
  const options = [...fields].filter(([name]) => !argumentFields.includes(name));
  const rest = `{ ${options.map(([, text]) => text).join(', ')} }?`;
  return argumentFields.map((name) => (name === '...' ? rest : fields.get(name))).join(', ');
}

type Schema = Record<string, unknown>;

const toJsonSchema = (schema: z.ZodType): Schema =>
  z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' });

/** A compact, TypeScript-like notation. */
function describeType(schema: unknown): string {
  if (!isRecord(schema)) return 'any';
  if ('const' in schema) return JSON.stringify(schema.const);
  if (Array.isArray(schema.enum)) return schema.enum.map((one) => `'${one}'`).join('|');
  if (Array.isArray(schema.anyOf)) return [...new Set(schema.anyOf.map(describeType))].join('|');
  if (schema.type === 'array') return `[${describeType(schema.items)}]`;
  if (isRecord(schema.properties)) {
    const fields = [...fieldsOf(schema).values()];
    return fields.length > 0 ? `{ ${fields.join(', ')} }` : '{}';
  }
  return [schema.type ?? 'any'].flat().join('|');
}

function fieldsOf({ properties, required }: Schema): Map<string, string> {
  const isRequired = (name: string) => Array.isArray(required) && required.includes(name);
  return new Map(
    Object.entries(isRecord(properties) ? properties : {}).map(([name, type]) => [
      name,
      `${name}${isRequired(name) ? '' : '?'}: ${describeType(type)}`,
    ]),
  );
}

const describeLibrary = ({ id, version, globals, description = '' }: SharedLibraryEntry) =>
  `| \`${id}\` | ${version} | ${globals.map((name) => `\`${name}\``).join(', ')} | ${description} |`;
