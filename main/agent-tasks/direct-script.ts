// The program of a participant that calls its model's provider directly. It writes the same JSON
// lines as a streaming command-line agent: the session, the answer, and the result.

export const EXTERNAL_DIRECT_SCRIPT = `
const setting = (name) => process.env['KIVOSTRELL_AGENT_TASK_' + name] || '';
const emit = (line) => console.log(JSON.stringify({ ...line, session_id: setting('SESSION_ID') }));

function readText(name) {
  const length = Number(setting(name + '_PARTS'));
  return length ? Array.from({ length }, (_, i) => setting(name + '_' + i)).join('') : setting(name);
}

async function ask() {
  const endpoint = new URL(setting('ENDPOINT'));
  if (!setting('ALLOWED_HOSTS').split(',').includes(endpoint.hostname)) {
    throw new Error('The host ' + endpoint.hostname + ' is not allowed');
  }
  if (!setting('API_KEY')) {
    throw new Error('No API key: set ' + (setting('KEY_HINT') || "the participant's apiKey"));
  }
  const response = await fetch(endpoint, {
    method: 'POST',
    redirect: 'error',
    headers: { 'content-type': 'application/json', authorization: 'Bearer ' + setting('API_KEY') },
    body: JSON.stringify({
      model: setting('MODEL'),
      messages: [
        ...JSON.parse(readText('HISTORY') || '[]'),
        { role: 'user', content: readText('PROMPT') },
      ],
    }),
  });
  // An error's body may quote the key.
  if (!response.ok) throw new Error('The provider answered HTTP ' + response.status);
  const text = (await response.json()).choices?.[0]?.message?.content;
  if (typeof text !== 'string') throw new Error('The provider gave no answer');
  return text;
}

emit({ type: 'system', subtype: 'init', model: setting('MODEL') });
ask().then(
  (text) => {
    emit({ type: 'assistant', message: { role: 'assistant', content: [{ type: 'text', text }] } });
    emit({ type: 'result', is_error: false, result: text });
  },
  (error) => {
    emit({ type: 'result', is_error: true, result: error.message });
    process.exitCode = 1;
  },
);
`;
