import type { ComponentProps } from 'react';
import { ForeignImage } from '../foreign/ForeignImage.tsx';
import { fileNameOf } from '../preview/classify-file.ts';
import { Link } from './Link.tsx';
import { linkedFile } from './links.ts';

/** By its path a window can't load a picture, but open it as any other file. */
export function Picture(props: ComponentProps<'img'>) {
  const { src = '', alt } = props;
  const file = linkedFile(src);
  return file ? <Link href={src}>{alt || fileNameOf(file)}</Link> : <ForeignImage {...props} />;
}
