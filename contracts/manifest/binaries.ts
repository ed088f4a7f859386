import { isPackagePath, isRuntimeStripped } from '../package/paths.ts';
import { isOneOf, isRecord, isText } from '../records.ts';
import { isSha256, refuse, show } from './problem.ts';
import { BINARY_SOURCES, RUNTIME_KINDS } from './types.ts';

type Manifest = Record<string, unknown>;

export function checkRuntimes({ runtimes }: Manifest): void {
  if (runtimes === undefined) return;
  if (!Array.isArray(runtimes)) refuse('runtimes must be an array if present');
  const kinds = new Set<unknown>();
  for (const [index, runtime] of runtimes.entries()) {
    const field = `runtimes[${index}]`;
    if (!isRecord(runtime)) refuse(`${field} must be an object`);
    const { kind, version } = runtime;
    if (!isOneOf(RUNTIME_KINDS, kind)) {
      refuse(`${field}.kind must be one of [${RUNTIME_KINDS.join('|')}], got ${show(kind)}`);
    }
    if (!isText(version)) {
      refuse(`${field}.version must be a non-empty semver range string, got ${show(version)}`);
    }
    if (kinds.has(kind)) {
      refuse(
        `${field}.kind ${show(kind)} duplicates an earlier entry — declare a single range per kind, not multiple`,
      );
    }
    kinds.add(kind);
  }
}

interface BinaryContext {
  capabilities: string[];
  /** The runtime kinds that the manifest declares. */
  runtimeKinds: Set<unknown>;
  entryPaths: Set<unknown>;
}

/** An app may only start the programs listed here, so the list is required if it starts any. */
export function checkBinaries({ binaries }: Manifest, around: BinaryContext): void {
  if (binaries !== undefined) {
    if (!Array.isArray(binaries)) refuse('binaries must be an array if present');
    const names = new Set<unknown>();
    for (const [index, binary] of binaries.entries()) {
      checkBinary(binary, `binaries[${index}]`, names, around);
    }
    if (binaries.length > 0) return;
  }
  const starts = ['host.process.spawn', 'host.process.daemon'];
  if (starts.some((capability) => around.capabilities.includes(capability))) {
    refuse(
      `host.process.* capability declared but binaries[] is ${binaries ? 'empty' : 'missing'} — apps must declare which binaries they spawn (manifest is dead-on-arrival without it). Add binaries:[{name,source,...}] entries. Note: host.process.stream is exempt (PR-D1+ task-driven semantics).`,
    );
  }
}

function checkBinary(
  binary: unknown,
  field: string,
  names: Set<unknown>,
  { runtimeKinds, entryPaths }: BinaryContext,
): void {
  if (!isRecord(binary)) refuse(`${field} must be an object`);
  const { name, source, path, runtime } = binary;
  if (!isText(name)) refuse(`${field}.name must be a non-empty string, got ${show(name)}`);
  if (/[\s/\\;&|`$(){}<>]/.test(name)) {
    refuse(
      `${field}.name must not contain whitespace, path separators, or shell metacharacters, got ${show(name)}`,
    );
  }
  if (!isOneOf(BINARY_SOURCES, source)) {
    refuse(`${field}.source must be one of [${BINARY_SOURCES.join('|')}], got ${show(source)}`);
  }
  sourceChecks[source](binary, field);

  if (names.has(name)) {
    refuse(
      `${field}.name ${show(name)} duplicates an earlier entry — names must be unique within binaries[]`,
    );
  }
  names.add(name);
  if (source === 'managed_runtime' && !runtimeKinds.has(runtime)) {
    refuse(
      `${field} (source=managed_runtime) references runtime ${show(runtime)} which is not declared in this manifest's runtimes[]. Declare runtimes:[{kind:${show(runtime)},version:'>=...'}] or change the source.`,
    );
  }
  if (source !== 'sidecar') return;
  if (!entryPaths.has(path)) {
    refuse(
      `${field} (source=sidecar) declares path ${show(path)} which is not present in entries[] — sidecar binaries must be packed into the .kivo file. Add the file to entries[] or change the source.`,
    );
  }
  if (isRuntimeStripped(String(path))) {
    refuse(
      `${field} (source=sidecar) path ${show(path)} sits inside V2_RUNTIME_STRIPPED_PATHS — that subtree is stripped at .kivo export and the binary will not survive packing. Move the file outside logs/ / partition/ / runtime/ / lifecycle.jsonl etc.`,
    );
  }
}

type Binary = Record<string, unknown>;
const sourceChecks: Record<
  (typeof BINARY_SOURCES)[number],
  (binary: Binary, field: string) => void
> = {
  system(binary, field) {
    forbid(
      binary,
      field,
      ['path', 'download_url', 'sha256', 'runtime'],
      ' — those are routing hints for other source paths',
    );
  },
  sidecar(binary, field) {
    if (!isText(binary.path)) {
      refuse(
        `${field} (source=sidecar) must declare path: a POSIX-relative path inside the .kivo package`,
      );
    }
    if (!isPackagePath(binary.path)) {
      refuse(
        `${field}.path must be a POSIX-relative path with no traversal, got ${show(binary.path)}`,
      );
    }
    forbid(binary, field, ['download_url', 'sha256', 'runtime']);
  },
  runtime_download(binary, field) {
    const { download_url, sha256 } = binary;
    if (!isText(download_url)) {
      refuse(`${field} (source=runtime_download) must declare download_url`);
    }
    if (!download_url.startsWith('https://')) {
      refuse(
        `${field}.download_url must start with https:// (no http:// or file://), got ${show(download_url)}`,
      );
    }
    if (!isSha256(sha256)) {
      refuse(`${field}.sha256 must be 64 lowercase hex chars, got ${show(sha256)}`);
    }
    forbid(binary, field, ['path', 'runtime']);
  },
  managed_runtime(binary, field) {
    if (!isOneOf(RUNTIME_KINDS, binary.runtime)) {
      refuse(
        `${field} (source=managed_runtime) must declare runtime as one of [${RUNTIME_KINDS.join('|')}], got ${show(binary.runtime)}`,
      );
    }
    forbid(binary, field, ['path', 'download_url', 'sha256']);
  },
  managed_tool(binary, field) {
    if (!isText(binary.tool)) refuse(`${field} (source=managed_tool) must declare tool`);
    forbid(binary, field, ['path', 'download_url', 'sha256', 'runtime']);
    if (binary.version !== undefined && !isText(binary.version)) {
      refuse(`${field}.version must be a non-empty string when present`);
    }
  },
};

function forbid(binary: Binary, field: string, members: string[], why = ''): void {
  if (members.some((member) => Object.hasOwn(binary, member))) {
    refuse(`${field} (source=${binary.source}) must NOT declare ${members.join(' / ')}${why}`);
  }
}
