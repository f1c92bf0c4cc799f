/*
 * Gives types to the functions that the main process sends into a page by the driver's evaluate
 * calls. Elements come in as unknown because the caller holds only a handle, which the driver
 * swaps for the real element on the page's side. What comes back is either plain data or, for the
 * functions typed with PageElement, an element that the caller keeps as a handle.
 */
import type { Box, ElementFacts } from '@velto/session-tools-core/browser-pane-fns';
import type { ElementHandle, Point } from 'puppeteer-core';

/**
 * Infers the element type that a bare ElementHandle defaults to, so it follows the driver's own
 * typing.
 */
type PageElement = ElementHandle extends ElementHandle<infer Found> ? Found : never;

export function isConnected(element: unknown): boolean;
export function readField(element: unknown): Omit<ElementFacts, 'label'>;
export function findPressed(element: unknown): PageElement;
export function readShortText(element: unknown): string;
export function findFilledFields(): unknown[];
export function describeFields(fields: unknown): Partial<ElementFacts>[];
export function emptyFields(fields: unknown, indexes: number[]): void;
export function findElement(point?: Point, closedRoot?: unknown): PageElement;
export function contentCorner(frame: unknown): Point;
export function bringIntoView(element: unknown): void;
export function aimAt(element: unknown): Point | null;
export function simulatePointer(element: unknown, path?: Point[]): void;
export function focusAndSelect(element: unknown): boolean;
export function setExactly(element: unknown, value: string): string | null | undefined;
export function announceChange(element: unknown): string | undefined;
export function chooseOption(select: unknown, wanted: string): string | null | undefined;
export function findFileField(element: unknown): PageElement | null;
export function useClipboard(element: unknown, action: string, text: string): string;
export function scrollPage(left: number, top: number): void;
export function readViewport(): Box;
export function findChallengeSignals(): string[];
export function passLinksUp(scheme: string): void;
