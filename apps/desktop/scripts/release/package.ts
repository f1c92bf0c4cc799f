// Makes the release for this machine's system and processor: see README.md here.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { getAppVersion } from '@velto/shared/version';
import { PROJECT_ROOT } from '../../src/main/host/paths.ts';
import { buildDebianPackage } from './debian.ts';
import { readFeedSettings, writeManifest } from './feed.ts';
import { layOutRelease } from './lay-out.ts';

/** Answers the archive's path. It has no folder at its top, as an update unpacks it. */
export async function packageRelease(output: string, env: NodeJS.ProcessEnv, { deb = false } = {}): Promise<string> {
  const version = getAppVersion();
  const target = `${process.platform}-${process.arch}`;
  // Read first, so that a feed without a key file fails before anything is built.
  const feed = readFeedSettings(env);
  const archive = join(output, `velto-${version}-${target}.tar.gz`);
  mkdirSync(output, { recursive: true });
  // Holds the laid-out release and the Debian tree beside it, so one removal clears both, also
  // after a failure.
  const work = mkdtempSync(join(output, 'work-'));
  try {
    const folder = join(work, 'velto');
    // Of the feed only the address and the public key go into the release.
    await layOutRelease(folder, {
      version,
      feed: feed && { url: feed.url, publicKey: feed.publicKey },
      errorReportUrl: env['VELTO_ERROR_REPORT_URL'],
    });
    // Has to run before the Debian package is built, which moves the folder away.
    execFileSync('tar', ['-czf', archive, '-C', folder, '.']);
    if (deb) buildDebianPackage(folder, version, archive.replace(/tar\.gz$/, 'deb'));
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
  // Needs the finished archive. A failure above leaves an earlier manifest as it was.
  if (feed) writeManifest(feed, version, target, archive);
  return archive;
}

// True only when this module is run directly, so an import packages nothing.
if (import.meta.main) {
  const archive = await packageRelease(join(PROJECT_ROOT, 'dist'), process.env, {
    deb: process.argv.includes('--deb'),
  });
  console.log(`${archive} (${Math.round(statSync(archive).size / 1e6)} MB)`);
}
