export { type Desktop, setUpDesktop } from './desktop.ts';
export {
  answerPermission,
  button,
  chooseFromMenu,
  composer,
  draftOf,
  firstField,
  loadSlowly,
  PAGE_SCRIPT,
  said,
  send,
  turnEnded,
} from './window.ts';
export * from './openers.ts';
