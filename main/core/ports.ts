// How a subsystem calls another one that it must not import. It declares what it needs in its own
// `ports.ts`, and main/wiring.ts passes the implementations in at start-up. See ARCHITECTURE.md.

/** Declares a subsystem's ports. The defaults say what happens while nothing is connected. */
export function definePorts<Ports extends object>(defaults: Ports): Readonly<Ports> {
  return defaults;
}

/** For main/wiring.ts and tests only. Returns a function that restores the previous state. */
export function connectPorts<Ports extends object>(
  ports: Readonly<Ports>,
  implementations: NoInfer<Partial<Ports>>,
): () => void {
  const previous = { ...ports };
  Object.assign(ports, implementations);
  return () => void Object.assign(ports, previous);
}
