/*
 * Starts the renderer: it waits for the translations and the bridge, installs the page-wide habits
 * of keyboard, caret and pasting, and then draws the React tree. The order matters, since what
 * follows the top-level await can use both the translations and the bridge. The language is told
 * to the document and to the main process once at the start, and later changes reach the document
 * through an event.
 */
import { createStore, Provider, useAtomValue } from 'jotai';
import { createRoot } from 'react-dom/client';
import { App } from './App.tsx';
import { airOpenAtom } from './atoms/air.ts';
import { windowWorkspaceIdAtom } from './atoms/sessions/sessions.ts';
import { chooseStartingSurface } from './components/air/chrome/AirMode.tsx';
import { CrashGuard } from './components/app-shell/CrashGuard.tsx';
import { Toaster } from './components/ui/toaster.tsx';
import { keepEarlyLinks } from './components/window/use-deep-links.ts';
import { ThemeProvider } from './context/ThemeContext.tsx';
import { bridgeCame, desktopApi } from './lib/desktop-api.ts';
import { passErrorsToHost } from './lib/error-reporter.ts';
import { keepEarlyWords } from './lib/page-setup/early-words.ts';
import { ignoreHastyPresses } from './lib/page-setup/hasty-presses.ts';
import { followOtherWindows } from './lib/page-setup/language-detector.ts';
import { keepOutUnseenWords } from './lib/page-setup/pasted-text.ts';
import { restCaret } from './lib/page-setup/resting-caret.ts';
import { submitFormsByKey } from './lib/page-setup/submit-by-key.ts';
import { setupTranslations } from './lib/page-setup/translations.ts';
import { keepTypingTogether, keepUndoInItsField } from './lib/page-setup/undo-in-field.ts';
import { endKeysInPlace } from './lib/page-setup/used-keys.ts';
import './styles/index.css';

/** Apart from the root, or opening the canvas would draw the whole window anew. */
function WindowToaster() {
  return <Toaster onCanvas={useAtomValue(airOpenAtom)} />;
}

/**
 * A component of its own because it reads an atom, which must happen below the `Provider` to come
 * from this window's store.
 */
function Root() {
  return (
    <ThemeProvider activeWorkspaceId={useAtomValue(windowWorkspaceIdAtom)}>
      <App />
      <WindowToaster />
    </ThemeProvider>
  );
}

/**
 * The two waits run side by side. If either fails, the module stops here and nothing is drawn.
 */
const [i18n] = await Promise.all([setupTranslations(), bridgeCame()]);
passErrorsToHost();
keepEarlyLinks();
const { language } = i18n;
/** Screen readers choose their voice by it, and Chinese and Japanese share characters that they draw differently. */
const tellLanguage = (code: string) => void (document.documentElement.lang = code);
// Needed besides the listener, which hears of later changes but not of the language already
// chosen.
tellLanguage(language);
i18n.on('languageChanged', tellLanguage);
followOtherWindows(i18n);
console.info('[i18n] renderer bootstrap push', { language });
// The main process names sessions and menus in this language.
if (language)
  void desktopApi()
    ?.changeLanguage?.(language)
    ?.catch(() => undefined);

restCaret();
keepOutUnseenWords();
ignoreHastyPresses();
keepEarlyWords();
endKeysInPlace();
keepUndoInItsField();
keepTypingTogether();
submitFormsByKey();
const root = document.getElementById('root');
if (!root) throw new Error('The page has no root element');
chooseStartingSurface();
// The guard stands outermost, so that it also catches errors thrown while the provider or the
// theme is drawn.
createRoot(root).render(
  <CrashGuard>
    <Provider store={createStore()}>
      <Root />
    </Provider>
  </CrashGuard>,
);
