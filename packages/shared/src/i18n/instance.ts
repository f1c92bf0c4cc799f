import i18next from 'i18next';

/** The one translation instance of this process or page. */
export const i18n = i18next;
