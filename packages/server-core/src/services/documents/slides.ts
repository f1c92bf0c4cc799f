/*
 * Turns a PowerPoint presentation into one section per slide, with its notes and comments below
 * its own text. The main part lists the slides in the order they are shown, and its relations lead
 * from there to their files. Each slide's own relations then lead to its notes and comments, which
 * go through the same reader and rules.
 */
import type { Archive } from './archive.ts';
import { find, toText } from './blocks.ts';
import { describe, drawingRules, drop, TEXT_IN } from './drawing.ts';
import { attributeOf, foldXml, readElements, valuesOf, type XmlRules } from './xml.ts';

const isSlideNumber: XmlRules = {
  // A placeholder for the slide number is dropped, since the heading already counts the slides.
  // Other shapes are replaced by their children.
  sp: (element) => {
    const place = find(element, 'ph');
    return place && attributeOf(place, 'type') === 'sldNum' ? undefined : element.children;
  },
};

export function readSlides(archive: Archive): string {
  const main = archive.mainPart ?? 'ppt/presentation.xml';
  const relations = archive.relationsOf(main);
  // Their files are numbered as they were made, not as they are shown.
  const slides = readElements(archive.read(main), 'sldId')
    .flatMap((node) => (node.name === 'sldId' ? valuesOf(node) : []))
    .flatMap((value) => relations.get(value) ?? [])
    .filter(({ type }) => type === 'slide');
  const read = (part: string) => {
    // Later entries win, so the rule for shapes above replaces one of the same name from
    // drawingRules. That call needs the part, so the rules are made anew for each.
    const rules = { ...drawingRules(archive, part), ...isSlideNumber, cNvPr: describe, extLst: drop, text: toComment };
    return toText(foldXml(archive.read(part), rules, TEXT_IN)).trim();
  };
  return slides
    .map(({ target }, index) => {
      const others = [...archive.relationsOf(target).values()];
      const readOthers = (wanted: string, title: string) =>
        others
          .filter(({ type }) => type === wanted)
          .map((other) => read(other.target))
          .filter(Boolean)
          .map((text) => `${title}: ${text}`);
      const text = [read(target), ...readOthers('notesSlide', 'Notes'), ...readOthers('comments', 'Comments')];
      const words = text.filter(Boolean);
      // Empty slides are removed only after numbering: if slide 2 has no words, the next one is
      // still "Slide 3".
      return words.length > 0 ? [`## Slide ${index + 1}`, ...words].join('\n\n') : '';
    })
    .filter(Boolean)
    .join('\n\n');
}

const toComment: XmlRules[string] = ({ children }) => [...children, '\n'];
