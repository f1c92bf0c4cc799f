/** A door of its own: the diff viewer is large, and loaded when somebody looks at a change. */
export { DiffViewer } from './preview/DiffViewer.tsx';
