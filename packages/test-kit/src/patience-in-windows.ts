import { configure } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';

configure({ asyncUtilTimeout: 20_000 });
// Files of one worker share the texts, and only the first of them can hand them on to the components.
setupI18n([initReactI18next]);
