/** The outcome of a decision, as one muted line. */
export const GateLabel = ({ children }: { children: string }) => (
  <p className="text-xs text-muted italic">{children}</p>
);
