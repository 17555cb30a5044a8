/*
 * Finds the picture of a service in the registry folder and serves it to windows. `catalogIconFor`
 * looks for a file name in a remembered listing and returns an address with that name, and
 * `handleDirectoryIconRequest` reads the file when a window asks for it.
 */
import path from 'node:path'
import type { OriginHandler } from '@tesselwick/desktop/types/origin.ts'
import { APP_PROTOCOL, DIRECTORY_ICON_HOST } from '../../../src/shared/app-files.ts'
import { readdir, readFile } from '../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import type { AppCatalogEntry } from '../directory/entry.ts'

/**
 * Without slashes, and with a single dot before the extension, a name cannot lead out of the
 * folder: `../other.svg` doesn't match.
 */
const DIRECTORY_ICON_FILE_PATTERN = /^[a-z\d-]+\.(png|svg)$/
const TYPES = { png: 'image/png', svg: 'image/svg+xml' }

/** The icons of services that ship with the app, each named by its service's slug. */
export const getDirectoryIconsDir = (): string => path.join(getWorkspaceConfig().registryDir, 'app-icons')

/**
 * Holds one folder's names. Files added later aren't seen while the folder's path stays the same.
 */
let listing: { folder: string; names: Promise<ReadonlySet<string>> } | undefined

export async function catalogIconFor({ slug }: Pick<AppCatalogEntry, 'slug'>): Promise<string | undefined> {
  const folder = getDirectoryIconsDir()
  if (listing?.folder !== folder) {
    // A folder that cannot be read counts as empty, and that answer is remembered too.
    const names = readdir(folder).then(
      (found) => new Set(found),
      () => new Set<string>(),
    )
    listing = { folder, names }
  }
  const names = await listing.names
  // The SVG wins if a service has both files.
  const name = [`${slug}.svg`, `${slug}.png`].find((each) => names.has(each))
  return name && `${APP_PROTOCOL}://${DIRECTORY_ICON_HOST}/${name}`
}

/** Serves the icons of services to windows. */
export const handleDirectoryIconRequest: OriginHandler = async ({ method, path: name }) => {
  const [, extension] = DIRECTORY_ICON_FILE_PATTERN.exec(name) ?? []
  if (method !== 'GET' || !extension) return { status: 404 }
  try {
    const body = await readFile(path.join(getDirectoryIconsDir(), name))
    return { headers: { ...HEADERS, 'content-type': TYPES[extension as keyof typeof TYPES] }, body }
  } catch {
    return { status: 404 }
  }
}

const HEADERS = {
  'cache-control': 'no-cache',
  'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'",
  'x-content-type-options': 'nosniff',
}
