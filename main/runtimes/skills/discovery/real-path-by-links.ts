import { lstat, readlink } from 'node:fs/promises'
import path from 'node:path'

/** As many links in a row as systems follow. */
const MAX_LINKS = 40

/**
 * Where a path really is, link by link. It looks into no folder, so that macOS never asks the person about one. From where nothing is
 * found or links go in circles, the rest stays as it was written.
 */
export async function realPathByLinks(hostPath: string): Promise<string> {
  let [at, parts] = stepsOf(path.resolve(hostPath))
  for (let links = 0; parts.length > 0;) {
    const [name, ...rest] = parts
    const step = path.join(at, name)
    const target = await targetOf(step)
    if (target === 'missing' || (target !== undefined && ++links > MAX_LINKS)) return path.join(at, ...parts)
    if (target === undefined) [at, parts] = [step, rest]
    else {
      const [root, steps] = stepsOf(path.resolve(at, target.link))
      ;[at, parts] = [root, [...steps, ...rest]]
    }
  }
  return at
}

function stepsOf(absolute: string): [root: string, parts: string[]] {
  const { root } = path.parse(absolute)
  return [root, absolute.slice(root.length).split(path.sep).filter(Boolean)]
}

/** Nothing for what is no link. */
async function targetOf(step: string): Promise<{ link: string } | 'missing' | undefined> {
  try {
    return (await lstat(step)).isSymbolicLink() ? { link: await readlink(step) } : undefined
  } catch {
    // Not there, or not for this account to see.
    return 'missing'
  }
}
