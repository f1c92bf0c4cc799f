import {
  Accessibility,
  defaultPreset,
  Feedback,
  KeyboardSensor,
  PointerActivationConstraints,
  PointerSensor,
  StyleInjector,
  type DragDropManager,
} from '@dnd-kit/dom';

/**
 * At a window's first drag the library puts a style sheet in front of ours. A cascade layer in it makes the browser
 * set up its fonts again and lay out every text in the window, which takes several frames. So the layer is switched
 * off here, and its one rule stands in index.css.
 */
class UnlayeredFeedback extends Feedback {
  constructor(manager: DragDropManager) {
    const injector = manager.registry.plugins.get(StyleInjector);
    if (injector) {
      const register = injector.register.bind(injector);
      injector.register = (rules, options) => register(rules.replace('@layer dnd-kit', '@media not all'), options);
    }
    super(manager);
  }
}

const OPT_OUT = '[data-no-dnd="true"]';
const FIELDS = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])';

const isInside = ({ target }: Event, selector: string): boolean =>
  target instanceof Element && target.closest(selector) !== null;

/** A finger has to rest first: by distance alone every scroll would be a drag. */
export const SmartPointerSensor = PointerSensor.configure({
  preventActivation: (event) => isInside(event, OPT_OUT),
  activationConstraints: ({ pointerType }) => [
    pointerType === 'touch'
      ? new PointerActivationConstraints.Delay({ value: 250, tolerance: 8 })
      : new PointerActivationConstraints.Distance({ value: 5 }),
  ],
});

/** Space alone lifts; Enter is left to the row. */
export const SmartKeyboardSensor = KeyboardSensor.configure({
  preventActivation: (event) => isInside(event, `${OPT_OUT}, ${FIELDS}`),
  keyboardCodes: { ...KeyboardSensor.defaults.keyboardCodes, start: ['Space'] },
});

export const dragSensors = [SmartPointerSensor, SmartKeyboardSensor];

/**
 * For rows and tiles that keyboard users move from a menu: the plugin would make a second button and tab stop of each.
 */
export const POINTER_DRAGGING = {
  sensors: [SmartPointerSensor],
  plugins: defaultPreset.plugins
    .filter((plugin) => plugin !== Accessibility)
    .map((plugin) => (plugin === Feedback ? UnlayeredFeedback : plugin)),
};
