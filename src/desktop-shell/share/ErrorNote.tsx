export function ErrorNote({ error }: { error: string | undefined }) {
  if (!error) return null;
  return (
    <p
      role="alert"
      className="rounded-lg bg-danger/10 px-3 py-2 text-xs wrap-anywhere text-danger-text"
    >
      {error}
    </p>
  );
}
