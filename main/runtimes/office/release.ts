import path from 'node:path'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { lockIn, type Release } from '../releases/release.ts'

/** The person's own LibreOffice is used if it is of this release line or a later one. */
export const MINIMUM_OFFICE_VERSION = '7.4'

/** What the app downloads for a computer without such a LibreOffice. */
export const OFFICE_VERSION = '26.2.6.3'

export const PINNED_RELEASE: Release = {
  name: 'LibreOffice',
  version: OFFICE_VERSION,
  archive: 'https://downloadarchive.documentfoundation.org/libreoffice/old',
  artifacts: {
    'linux-x64': {
      file: 'deb/x86_64/LibreOffice_26.2.6.3_Linux_x86-64_deb.tar.gz',
      bytes: 217285735,
      sha256: 'fd0e8f8f2408dd2e5b90286e60f3f97cf566ba441cd48cfc5bcc68067303e0bc',
    },
    'linux-arm64': {
      file: 'deb/aarch64/LibreOffice_26.2.6.3_Linux_aarch64_deb.tar.gz',
      bytes: 207165540,
      sha256: 'f8e8b1d30abde0d530d727ce1b26909ccbedc3d76bcf75d93b3dd5fcd5b8d278',
    },
    'win32-x64': {
      file: 'win/x86_64/LibreOffice_26.2.6.3_Win_x86-64.msi',
      bytes: 373252096,
      sha256: 'f9877032fd908beb9c0ddf06df4af5c2e85f419c42e14876c4cce5aae5fb2660',
    },
    'win32-arm64': {
      file: 'win/aarch64/LibreOffice_26.2.6.3_Win_aarch64.msi',
      bytes: 359571456,
      sha256: '13be874da62665756b6d7c8a6afbc50e6465382a885ad90acf4dbe806d51db24',
    },
    'darwin-x64': {
      file: 'mac/x86_64/LibreOffice_26.2.6.3_MacOS_x86-64.dmg',
      bytes: 308308875,
      sha256: '135b8a95b8133396d54bf8e726dbc0066145efa0d785963fc3d4592acbfcfe5b',
    },
    'darwin-arm64': {
      file: 'mac/aarch64/LibreOffice_26.2.6.3_MacOS_aarch64.dmg',
      bytes: 297798926,
      sha256: '94bb3248df074c225490a8a6d1d9dc87c7d6783dbb7a8e9f0d0c3d94348552af',
    },
  },
}

/** Shared by the whole computer. Every chat's programs can read it, and none can change it. */
export const officeRoot = (): string => runtimeLayout(getWorkspaceConfig().runtimeDir).office
export const versionDir = (version: string): string => path.join(officeRoot(), version)
export const lockFile = (): string => lockIn(officeRoot())

/** A file in a version's folder. The version counts as installed as long as this file exists. */
export const INSTALL_RECORD = 'install.json'
/** LibreOffice's profile, in each version's folder. For the person's own LibreOffice, it is next to those folders. */
export const PROFILE_FOLDER = 'profile'
export const OWN_PROFILE_FOLDER = 'own-profile'

/** Whether a version is of the same release line as another or of a later one. The line is the first two numbers. */
export function atLeastLine(version: string, minimum = MINIMUM_OFFICE_VERSION): boolean {
  const lineOf = (each: string) => each.split('.').slice(0, 2).map(Number)
  const [year = Number.NaN, month = Number.NaN] = lineOf(version)
  if (!Number.isFinite(year) || !Number.isFinite(month)) return false
  const [minimumYear = 0, minimumMonth = 0] = lineOf(minimum)
  return year === minimumYear ? month >= minimumMonth : year > minimumYear
}
