export const $ = (id) => document.getElementById(id);

export async function ask(call) {
  const reply = await call;
  if (reply?.__error) throw new Error(reply.message);
  return reply;
}

/** Runs the work, and shows what went wrong below the page. */
export async function attempt(failure, work) {
  try {
    $('status').textContent = '';
    await work();
  } catch (error) {
    console.error(error);
    $('status').textContent = `${failure} ${error.message}`;
  }
}
