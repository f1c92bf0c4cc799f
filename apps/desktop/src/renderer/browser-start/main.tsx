import { createRoot } from 'react-dom/client';
import type { BrowserToolbarApi, ToolbarState } from '../../shared/browser-toolbar.ts';
import { setupTranslations } from '../lib/page-setup/translations.ts';
import '../styles/index.css';
import { StartPage } from './StartPage.tsx';

const toolbar = Reflect.get(globalThis, 'browserToolbar') as BrowserToolbarApi | undefined;
// The state is told when the page has loaded, and that may be before anything is drawn.
let firstState: ToolbarState | undefined;
toolbar?.onStateUpdate((state) => (firstState = state));

// Browser windows have a storage of their own, which knows nothing of the user's choices.
const language = new URLSearchParams(location.search).get('language') ?? 'en';
const i18n = await setupTranslations();
await i18n.changeLanguage(language);
document.documentElement.lang = language;
document.title = i18n.t('browser.newTab');

if (toolbar)
  createRoot(document.getElementById('root')!).render(<StartPage toolbar={toolbar} firstState={firstState} />);
