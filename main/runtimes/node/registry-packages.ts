// Recognizes names of packages in a registry, as opposed to folders, files, addresses and repositories.

const NAME = /^(?:@[a-z0-9~][\w.~-]*\/)?[a-z0-9~][\w.~-]*$/i
/** pnpm takes such a word for a file in the project. */
const NAMES_ARCHIVE = /\.(?:tgz|tar|tar\.gz)$/i
const RANGE = /^(?:[\w^~<>=*][\w.^~<>=|*+\s-]*)?$/

export const isName = (text: string): boolean => NAME.test(text) && !NAMES_ARCHIVE.test(text)

/** Whether a text is a version, a range of versions or a tag. */
export const isRegistryRange = (text: string): boolean => RANGE.test(text) && !NAMES_ARCHIVE.test(text)

/** Whether a text is a package's name, alone or with a range as in `name@^2`. */
export const isRegistrySpec = (spec: string): boolean =>
  isName(packageNameOf(spec)) && isRegistryRange(spec.slice(packageNameOf(spec).length + 1))

/** The name in a package spec. */
export function packageNameOf(spec: string): string {
  const at = spec.indexOf('@', 1)
  return at < 0 ? spec : spec.slice(0, at)
}

export const unscoped = (name: string): string => name.slice(name.lastIndexOf('/') + 1)
