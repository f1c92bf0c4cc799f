import { Feedback, StyleInjector, type DragDropManager } from '@dnd-kit/dom';

/**
 * At a window's first drag the library puts a style sheet in front of ours. A cascade layer in it makes the browser
 * set up its fonts again and lay out every text in the window, which takes several frames. So the layer is switched
 * off here, and its one rule stands in index.css.
 */
export class UnlayeredFeedback extends Feedback {
  constructor(manager: DragDropManager) {
    const injector = manager.registry.plugins.get(StyleInjector);
    if (injector) {
      const register = injector.register.bind(injector);
      injector.register = (rules, options) => register(rules.replace('@layer dnd-kit', '@media not all'), options);
    }
    super(manager);
  }
}
