export { type Desktop, type DesktopOptions, setUpDesktop } from './desktop.ts';
export {
  answerPermission,
  button,
  chooseFromMenu,
  composer,
  draftOf,
  keptFromClosing,
  said,
  send,
  turnEnded,
} from './window.ts';
export * from './openers.ts';
