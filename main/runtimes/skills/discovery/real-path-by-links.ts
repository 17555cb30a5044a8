import { lstat, readlink } from 'node:fs/promises'
import path from 'node:path'
import { MAX_LINKS } from '@tesselwick/workspace/lib/files/own-file.ts'

/**
 * Resolves a path link by link. Never looks into a folder, so that macOS doesn't ask the person about one. If something is missing or links
 * are circular, the rest stays as written.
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

/** Undefined if the path isn't a link. */
async function targetOf(step: string): Promise<{ link: string } | 'missing' | undefined> {
  try {
    return (await lstat(step)).isSymbolicLink() ? { link: await readlink(step) } : undefined
  } catch {
    // It is missing, or this account can't see it.
    return 'missing'
  }
}
