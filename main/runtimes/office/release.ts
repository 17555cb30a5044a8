import path from 'node:path'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'

export type OfficeArtifact = { file: string; bytes: number; sha256: string }

/** The LibreOffice that a build downloads where a computer has none. */
export type OfficeRelease = {
  version: string
  /** The folder of the download archive in which each release has one of its own. */
  archive: string
  /** By system and processor, as in `linux-x64`; with `/` from the release's folder. */
  artifacts: Partial<Record<string, OfficeArtifact>>
}

/** The person's own LibreOffice does from this release line on. */
export const OFFICE_VERSION = '7.4.7.2'

/**
 * A release of the app sets the builds with their digests, without which nothing is downloaded. As long as it names none,
 * people need a LibreOffice of their own.
 */
export const PINNED_RELEASE: OfficeRelease = {
  version: OFFICE_VERSION,
  archive: 'https://downloadarchive.documentfoundation.org/libreoffice/old',
  artifacts: {},
}

export const officeArtifact = (release: OfficeRelease): OfficeArtifact | undefined =>
  release.artifacts[`${process.platform}-${process.arch}`]

export const officeDownloadUrl = ({ archive, version }: OfficeRelease, { file }: OfficeArtifact): string => `${archive}/${version}/${file}`

/** One for each computer. Every chat's programs read it, and none may change it. */
export const officeRoot = (): string => runtimeLayout(getWorkspaceConfig().runtimeDir).office
export const versionDir = (version: string): string => path.join(officeRoot(), version)
export const lockFile = (): string => path.join(officeRoot(), 'install.lock')

/** In the folder of a version, which is installed as long as it has one. */
export const INSTALL_RECORD = 'install.json'
/** In the folder of a version, and beside those folders for the person's own LibreOffice. */
export const PROFILE_FOLDER = 'profile'
export const OWN_PROFILE_FOLDER = 'own-profile'

export const isVersionFolder = (name: string): boolean => /^\d+(?:\.\d+)+$/.test(name)

/** The release line: the year and month of a release. */
export const officeMajor = (version: string) => version.split('.').slice(0, 2).map(Number)

/** Whether a version is of the pinned one's release line or a later one. */
export function atLeastPinnedMajor(version: string, pinned = OFFICE_VERSION): boolean {
  const [year = Number.NaN, month = Number.NaN] = officeMajor(version)
  if (!Number.isFinite(year) || !Number.isFinite(month)) return false
  const [pinnedYear = 0, pinnedMonth = 0] = officeMajor(pinned)
  return year === pinnedYear ? month >= pinnedMonth : year > pinnedYear
}
