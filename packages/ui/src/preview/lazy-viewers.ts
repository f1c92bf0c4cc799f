/*
 * Loads the code of each viewer when it is first drawn, so a Suspense boundary must stand above
 * it.
 */
import { lazy } from 'react';

/**
 * A lazy component must be a default export, so the named one is wrapped as such.
 */
export const ChangesView = lazy(async () => ({ default: (await import('./viewers/ChangesView.tsx')).ChangesView }));
export const DocumentViewer = lazy(() => import('./viewers/DocumentViewer.tsx'));
export const PdfViewer = lazy(() => import('./pdf/PdfViewer.tsx'));
export const WorkbookViewer = lazy(() => import('./tables/WorkbookViewer.tsx'));
