// Loaded by every Node of the trial before anything else.
Object.defineProperty(process, 'platform', { value: 'darwin' });
