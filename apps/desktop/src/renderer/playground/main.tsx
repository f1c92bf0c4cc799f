/** One page, twice: the shell, and with "?stage" the frame in it that draws an entry. No build contains it. */
import { setupI18n } from '@velto/shared/i18n/setup';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { initReactI18next } from 'react-i18next';
import { ThemeProvider } from '../context/ThemeContext.tsx';
import { installMockClient } from './mock/index.ts';
import './playground.css';

// Before the entries load, since a module may ask the client API while it is loaded.
installMockClient();
setupI18n([initReactI18next]);

const Page = new URLSearchParams(location.search).has('stage')
  ? (await import('./stage/StagePage.tsx')).StagePage
  : (await import('./shell/PlaygroundApp.tsx')).PlaygroundApp;

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <ThemeProvider>
      <Page />
    </ThemeProvider>
  </StrictMode>,
);
