/** A door of its own: the diff viewer is large, and loaded when somebody looks at a change. */
export { ChangesView } from './preview/viewers/ChangesView.tsx';
export { DiffViewer } from './preview/viewers/DiffViewer.tsx';
