import { normalizeChatFilePath } from '@tesselwick/shared/chat-file-hrefs.ts'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { dataHome } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { nameOf } from '@tesselwick/workspace/lib/transcript/written-file.ts'
import { link, pathHref, picture } from './markdown-text.ts'

/** A text without the home folder's path, which names the person's account. */
export function homeless(text: string): string {
  // In "/mnt/backup/home/sam" it is another folder.
  return withoutHome(text, (home) => String.raw`${home}(?<!/[\p{L}\p{N}_.~-]+${home})`)
}

/** The same for a path, which can only begin with that folder. */
const homelessPath = (path: string) => withoutHome(path, (home) => `^${home}`)

function withoutHome(text: string, pattern: (home: string) => string): string {
  const home = dataHome().replace(/[/\\]+$/, '')
  if (!home) return text
  // A folder whose name only begins like the home folder's stays as it is.
  return [home, normalizeChatFilePath(home)].reduce(
    (shown, path) => shown.replace(new RegExp(String.raw`${pattern(RegExp.escape(path))}(?![\p{L}\p{N}_.-])`, 'gu'), '~'),
    text,
  )
}

/** A file or folder as readers of the chat know it: from the workspace folder, from the home folder, or whole. */
export function placeName(path: string, rootDir: string): string {
  return pathWithin(path, rootDir) ?? homelessPath(path)
}

function pathWithin(path: string, rootDir: string): string | undefined {
  return hostPathWithin(normalizeChatFilePath(rootDir), normalizeChatFilePath(path), 'linux')?.slice(1) || undefined
}

const PICTURE = /\.(?:avif|bmp|gif|jpe?g|png|svg|webp)$/i

export const fileLink = (path: string, rootDir: string): string => link(placeName(path, rootDir), fileHref(path, rootDir))

/** An image as a picture, any other file as a link. */
export function filePicture(path: string, rootDir: string): string {
  return PICTURE.test(path) ? picture(nameOf(path), fileHref(path, rootDir)) : fileLink(path, rootDir)
}

/** Files of the workspace by their path from its folder; all others by the app's own links. */
function fileHref(path: string, rootDir: string): string {
  const within = pathWithin(path, rootDir)
  if (within !== undefined) return pathHref(within)
  const named = normalizeChatFilePath(homelessPath(path))
  if (named.startsWith('/')) return `tesselwick://file${pathHref(named)}`
  return named.startsWith('~/') ? `tesselwick://file/~/${pathHref(named.slice(2))}` : pathHref(named)
}
