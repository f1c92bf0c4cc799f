/*
 * Turns a laid-out release into a `.deb`: it moves the folder into a tree that mirrors the
 * installed system, adds a command link, a menu entry and the control file, and has `dpkg-deb`
 * pack the tree.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

const ARCHITECTURES: Record<string, string> = { x64: 'amd64', arm64: 'arm64' };

/**
 * In Debian's order a tilde sorts before the end of a version, so `1.2.0-beta.1` becomes
 * `1.2.0~beta.1` and counts as older than `1.2.0`.
 */
const control = (version: string) => `Package: velto
Version: ${version.replace('-', '~')}
Architecture: ${ARCHITECTURES[process.arch] ?? process.arch}
Maintainer: Velto
Depends: chromium | chromium-browser | google-chrome-stable | microsoft-edge-stable, libstdc++6
Recommends: bubblewrap, xdg-utils, git
Section: devel
Priority: optional
Description: A desktop application for working with AI agents
`;

const DESKTOP_ENTRY = `[Desktop Entry]
Type=Application
Name=Velto
Exec=/opt/velto/velto %u
Icon=/opt/velto/apps/desktop/resources/icon.svg
Terminal=false
StartupWMClass=velto
Categories=Development;
`;

/** Uses up the laid-out folder. */
export function buildDebianPackage(folder: string, version: string, file: string): void {
  const tree = `${folder}-debian`;
  const place = (path: string) => {
    mkdirSync(dirname(join(tree, path)), { recursive: true, mode: 0o755 });
    return join(tree, path);
  };
  renameSync(folder, place('opt/velto'));
  // The target is the path after installation and need not exist while packing.
  symlinkSync('/opt/velto/velto', place('usr/bin/velto'));
  writeFileSync(place('usr/share/applications/velto.desktop'), DESKTOP_ENTRY);
  writeFileSync(place('DEBIAN/control'), control(version));
  execFileSync('dpkg-deb', ['--root-owner-group', '-Zgzip', '-z6', '--build', tree, file]);
}
