import path from 'node:path'

/** A file of a release. `bytes` is its size if that is published. */
export type Artifact = { file: string; sha256: string; bytes?: number }

/** A program that the app fetches, at the version that this build of the app was made with. */
export type Release = {
  name: string
  version: string
  /** The address below which each version has a folder. */
  archive: string
  /** Keyed by system and processor, as in `linux-x64`. Paths are relative to the version's folder, with `/`. */
  artifacts: Partial<Record<string, Artifact>>
}

/** The file for this computer, if there is one. */
export const artifactOf = ({ artifacts }: Release): Artifact | undefined => artifacts[`${process.platform}-${process.arch}`]

export const addressOf = ({ archive, version }: Release, { file }: Artifact): string => `${archive}/${version}/${file}`

export const isVersionFolder = (name: string): boolean => /^\d+(?:\.\d+)+$/.test(name)

/** Whoever installs or removes a program holds this file in its folder. */
export const lockIn = (root: string): string => path.join(root, 'install.lock')
