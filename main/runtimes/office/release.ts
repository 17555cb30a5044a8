import path from 'node:path'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'

export type OfficeArtifact = { file: string; bytes: number; sha256: string }

/** The LibreOffice that this build of the app downloads if a computer has none. */
export type OfficeRelease = {
  version: string
  /** The folder of this release in the download archive. */
  archive: string
  /** Keyed by system and processor, as in `linux-x64`. Paths are relative to the release's folder, with `/`. */
  artifacts: Partial<Record<string, OfficeArtifact>>
}

/** The person's own LibreOffice is used if it is of this release line or a later one. */
export const OFFICE_VERSION = '7.4.7.2'

/**
 * Each release of the app sets the builds with their hashes. Without a hash, nothing is downloaded. As long as there are none, people need
 * their own LibreOffice.
 */
export const PINNED_RELEASE: OfficeRelease = {
  version: OFFICE_VERSION,
  archive: 'https://downloadarchive.documentfoundation.org/libreoffice/old',
  artifacts: {},
}

export const officeArtifact = (release: OfficeRelease): OfficeArtifact | undefined =>
  release.artifacts[`${process.platform}-${process.arch}`]

export const officeDownloadUrl = ({ archive, version }: OfficeRelease, { file }: OfficeArtifact): string => `${archive}/${version}/${file}`

/** Shared by the whole computer. Every chat's programs can read it, and none can change it. */
export const officeRoot = (): string => runtimeLayout(getWorkspaceConfig().runtimeDir).office
export const versionDir = (version: string): string => path.join(officeRoot(), version)
export const lockFile = (): string => path.join(officeRoot(), 'install.lock')

/** A file in a version's folder. The version counts as installed as long as this file exists. */
export const INSTALL_RECORD = 'install.json'
/** LibreOffice's profile, in each version's folder. For the person's own LibreOffice, it is next to those folders. */
export const PROFILE_FOLDER = 'profile'
export const OWN_PROFILE_FOLDER = 'own-profile'

export const isVersionFolder = (name: string): boolean => /^\d+(?:\.\d+)+$/.test(name)

/** The release line, which is the first two numbers of a version. */
export const officeMajor = (version: string) => version.split('.').slice(0, 2).map(Number)

/** Whether a version is of the pinned one's release line or a later one. */
export function atLeastPinnedMajor(version: string, pinned = OFFICE_VERSION): boolean {
  const [year = Number.NaN, month = Number.NaN] = officeMajor(version)
  if (!Number.isFinite(year) || !Number.isFinite(month)) return false
  const [pinnedYear = 0, pinnedMonth = 0] = officeMajor(pinned)
  return year === pinnedYear ? month >= pinnedMonth : year > pinnedYear
}
