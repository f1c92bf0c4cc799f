import { stat } from 'node:fs/promises';
import { extname } from 'node:path';

const extensions = (list: string): ReadonlySet<string> => new Set(list.split(/\s+/).map((name) => `.${name}`));

/**
 * Programs, installers and files that point to either. Those of every system, since the client may run another. The
 * last are pages to a browser, and nothing that our window shows.
 */
const PROGRAMS = extensions(
  `desktop appimage run bin deb rpm flatpakref snap jar jnlp sh bash zsh
  app command tool terminal workflow action scpt pkg mpkg prefpane webloc inetloc fileloc mobileconfig
  exe com bat cmd scr pif msi msp msix appx appinstaller application appref-ms cpl msc hta chm reg inf lnk url scf
  ps1 vbs vbe jse wsf wsh settingcontent-ms library-ms search-ms diagcab xll rdp wsb iqy wsc sct
  xhtm shtm ehtml svgz rss atom`,
);
/** Source files that only Windows runs when they are opened. */
const WINDOWS_SCRIPTS = extensions('js py pyw pyz pyc rb rbw pl ahk');
/** What every system shows by its ending alone. Drives that are shared with Windows call all files executable. */
const DOCUMENTS = extensions(
  `txt md csv log json yaml yml toml xml html htm css scss sql ts tsx jsx c h cpp java go rs
  pdf doc docx xls xlsx ppt pptx odt ods odp rtf epub zip
  png jpg jpeg gif webp bmp tif tiff ico svg avif heic mp3 m4a wav ogg flac mp4 mov mkv avi webm`,
);

/** A browser runs their scripts, with all that they load; our window shows them without. */
const PAGES = extensions('html htm xhtml xht shtml svg xml');

/** Windows ignores dots and blanks at the end of a name. */
const extensionOf = (path: string): string => extname(path.replace(/[. ]+$/, '')).toLowerCase();

/**
 * Whether the system's opener would start this rather than show it. The path is a real one; `name` is what the user
 * knows it by, which can be a link: nobody who opens "notes.txt" expects a page.
 */
export async function wouldRun(path: string, name = path, platform: string = process.platform): Promise<boolean> {
  const extension = extensionOf(path);
  if (PROGRAMS.has(extension) || (PAGES.has(extension) && !PAGES.has(extensionOf(name)))) return true;
  if (platform === 'win32') return WINDOWS_SCRIPTS.has(extension);
  if (DOCUMENTS.has(extension)) return false;
  const stats = await stat(path);
  return stats.isFile() && (stats.mode & 0o111) !== 0;
}
