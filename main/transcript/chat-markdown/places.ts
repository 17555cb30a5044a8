import { normalizeChatFilePath } from '@tesselwick/shared/chat-file-hrefs.ts'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { dataHome } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { nameOf } from '@tesselwick/workspace/lib/transcript/written-file.ts'
import { link, pathHref, picture } from './markdown-text.ts'

/** Replaces the home folder's path in a text, because it contains the name of the person's account. */
export function homeless(text: string): string {
  // "/mnt/backup/home/sam" contains the path but is another folder.
  return withoutHome(text, (home) => String.raw`${home}(?<!/[\p{L}\p{N}_.~-]+${home})`)
}

/** Like `homeless`, for a path, where only the beginning can match. */
const homelessPath = (path: string) => withoutHome(path, (home) => `^${home}`)

function withoutHome(text: string, pattern: (home: string) => string): string {
  const home = dataHome().replace(/[/\\]+$/, '')
  if (!home) return text
  // Don't match folders whose names merely start with the home folder's.
  return [home, normalizeChatFilePath(home)].reduce(
    (shown, path) => shown.replace(new RegExp(String.raw`${pattern(RegExp.escape(path))}(?![\p{L}\p{N}_.-])`, 'gu'), '~'),
    text,
  )
}

/** Returns a path as readers of the chat know it: relative to the workspace or the home folder, or in full. */
export function placeName(path: string, rootDir: string): string {
  return pathWithin(path, rootDir) ?? homelessPath(path)
}

function pathWithin(path: string, rootDir: string): string | undefined {
  return hostPathWithin(normalizeChatFilePath(rootDir), normalizeChatFilePath(path), 'linux')?.slice(1) || undefined
}

const PICTURE = /\.(?:avif|bmp|gif|jpe?g|png|svg|webp)$/i

export const fileLink = (path: string, rootDir: string): string => link(placeName(path, rootDir), fileHref(path, rootDir))

/** Shows an image as a picture, and any other file as a link. */
export function filePicture(path: string, rootDir: string): string {
  return PICTURE.test(path) ? picture(nameOf(path), fileHref(path, rootDir)) : fileLink(path, rootDir)
}

/** Links files in the workspace by their relative paths, and others with the app's own links. */
function fileHref(path: string, rootDir: string): string {
  const within = pathWithin(path, rootDir)
  if (within !== undefined) return pathHref(within)
  const named = normalizeChatFilePath(homelessPath(path))
  if (named.startsWith('/')) return `tesselwick://file${pathHref(named)}`
  return named.startsWith('~/') ? `tesselwick://file/~/${pathHref(named.slice(2))}` : pathHref(named)
}
