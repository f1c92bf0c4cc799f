import { useEffect } from 'react';

export type DismissibleLayerType = 'dialog' | 'popover' | 'island' | 'modal' | 'custom';

export interface DismissibleLayerRegistration {
  id: string;
  type: DismissibleLayerType;
  /** A higher one is dismissed first; among equals, the newest. */
  priority?: number;
  isOpen?: boolean;
  close: () => void;
  canBack?: () => boolean;
  /** One step back inside the layer; true when there was one. */
  back?: () => boolean;
}

export type DismissibleLayerSnapshot = Required<Pick<DismissibleLayerRegistration, 'id' | 'type' | 'priority'>>;

export interface DismissibleLayerRegistry {
  registerLayer: (layer: DismissibleLayerRegistration) => () => void;
  hasOpenLayers: () => boolean;
  getTopLayer: () => DismissibleLayerSnapshot | null;
  /** Closes the whole layer, also one that could step back. */
  closeTop: () => boolean;
  handleEscape: () => boolean;
}

export function createDismissibleLayerRegistry(): DismissibleLayerRegistry {
  let newestFirst: DismissibleLayerRegistration[] = [];
  const findTop = () =>
    newestFirst.filter(({ isOpen = true }) => isOpen).toSorted((a, b) => (b.priority ?? 0) - (a.priority ?? 0))[0];
  const closeTop = () => {
    const top = findTop();
    top?.close();
    return top !== undefined;
  };
  return {
    registerLayer(layer) {
      newestFirst = [layer, ...newestFirst.filter(({ id }) => id !== layer.id)];
      return () => {
        newestFirst = newestFirst.filter((other) => other !== layer);
      };
    },
    hasOpenLayers: () => findTop() !== undefined,
    getTopLayer() {
      const top = findTop();
      return top ? { id: top.id, type: top.type, priority: top.priority ?? 0 } : null;
    },
    closeTop,
    handleEscape() {
      const top = findTop();
      return Boolean(top?.canBack?.() && top.back?.()) || closeTop();
    },
  };
}

/** What floats in this window and is no popup of the kit; those close on Escape by themselves. */
export const layers = createDismissibleLayerRegistry();

Object.assign(globalThis, { __veltoAgentDismissibleLayerBridge__: layers });

function dismissOnEscape(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing || !layers.handleEscape()) return;
  event.preventDefault();
  event.stopPropagation();
}

// On the way up, so that whatever has the focus is asked first.
globalThis.window?.addEventListener('keydown', dismissOnEscape);

/**
 * Pass null while closed, and the same object while nothing changed: a new one moves the layer to the top.
 * A layer whose element has the role of a dialog or a menu marks it with `data-layer`.
 */
export function useRegisterDismissibleLayer(layer: DismissibleLayerRegistration | null): void {
  useEffect(() => (layer ? layers.registerLayer(layer) : undefined), [layer]);
}
