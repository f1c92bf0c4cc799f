// Changes one field of a session's header again and again, while another process changes another one.
import { loadSession, saveSession, updateSessionMetadata } from '@velto/shared/sessions/storage';

const [root = '', id = '', field = '', times = '0'] = process.argv.slice(2);

for (let number = 1; number <= Number(times); number++) {
  const change = { [field]: `${field}-${number}` };
  // By turns as a change of the stored header, and as a snapshot like those of a session held in memory.
  if (number % 2) await updateSessionMetadata(root, id, change);
  else await saveSession({ ...loadSession(root, id)!, ...change });
}
