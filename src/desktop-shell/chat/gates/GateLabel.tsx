/** How a decision ended, in one quiet line. */
export const GateLabel = ({ children }: { children: string }) => (
  <p className="text-xs text-muted italic">{children}</p>
);
