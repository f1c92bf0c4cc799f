import { withoutUnseen } from '@velto/shared/utils/escape-hidden';

/** No language of code has a longer one. */
const LONGEST_CLASS = 30;

/**
 * What is written here tells agents what to do. A page can put words on the clipboard that the editor would write and
 * not draw: invisible ones, the titles of links, and sentences in place of a language.
 */
export const PASTED_MARKUP = {
  transformPastedText: withoutUnseen,
  transformPastedHTML(html: string): string {
    const { body } = new DOMParser().parseFromString(html, 'text/html');
    for (const element of body.querySelectorAll('[title], [class]')) {
      element.removeAttribute('title');
      if (element.className.length > LONGEST_CLASS) element.removeAttribute('class');
    }
    // The editor's own note of what a piece was cut from: a page can write one with a language or a number of its
    // choice.
    for (const element of body.querySelectorAll<HTMLElement>('[data-pm-slice]'))
      element.dataset.pmSlice = element.dataset.pmSlice!.replace(/\{[^]*\}/, 'null');
    // Written out again, it holds no character by its number.
    return withoutUnseen(body.innerHTML);
  },
};
