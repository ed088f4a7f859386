// Short-lived permissions of apps. Whatever their scope, they end with the process.

export type RuntimePermissionScope = 'session' | 'cross_webview' | 'persistent';

type Permissions = Map<string, { scope: RuntimePermissionScope; expiresAt: number }>;

const permissionsByApp = new Map<string, Permissions>();

export function grantRuntimePermission(
  appId: string,
  capability: string,
  scope: RuntimePermissionScope = 'cross_webview',
  ttlMs = Infinity,
): void {
  const permissions: Permissions = permissionsByApp.get(appId) ?? new Map();
  permissions.set(capability, { scope, expiresAt: Date.now() + ttlMs });
  permissionsByApp.set(appId, permissions);
}

export function hasRuntimePermission(appId: string, capability: string): boolean {
  const permissions = permissionsByApp.get(appId);
  const expiresAt = permissions?.get(capability)?.expiresAt ?? -Infinity;
  if (Date.now() > expiresAt) permissions?.delete(capability);
  return permissions?.has(capability) ?? false;
}

export function clearRuntimeSessionPermissions(appId: string): void {
  const permissions = permissionsByApp.get(appId);
  for (const [capability, { scope }] of permissions ?? []) {
    if (scope === 'session') permissions?.delete(capability);
  }
}
