import { lstatSync } from 'node:fs'
import path from 'node:path'
import type { ShellCommandResult } from '../../../contracts.ts'
import type { Repository } from '../../../paths/repositories.ts'
import { gitFoldersIn, watchFiles } from '../change-repositories.ts'
import { setAside } from './set-aside.ts'
import { setAsideAll, setAsideNote, startingSettings, type Starter } from './starters.ts'

/**
 * Runs an agent's git, during which the person's own may write settings of a worktree. Nothing tells these from what an agent could bring
 * there, so they stay if they are harmless, and are set aside if not.
 */
export async function judgingWorktrees(
  repositories: readonly Repository[],
  run: () => Promise<ShellCommandResult>,
): Promise<ShellCommandResult> {
  const files = new Map(
    repositories.flatMap((repository) =>
      gitFoldersIn(repository.commonDir).map((folder) => {
        const file = path.join(folder, 'config.worktree')
        return [file, { repository, known: new Set(startingSettings(file, repository).map(({ id }) => id)) }] as const
      }),
    ),
  )
  const aside = new Map<string, Starter[]>()
  const lookAt = (file: string) => {
    const judged = files.get(file)
    if (!judged || !lstatSync(file, { throwIfNoEntry: false })) return
    const { known, repository } = judged
    const starters = startingSettings(file, repository).filter(({ id }) => !known.has(id))
    if (starters.length === 0) return
    try {
      setAsideAll(starters)
    } catch {
      // It is locked by another git, or by what an agent left there.
      setAside(file)
    }
    const top = repository.workTree ?? repository.commonDir
    aside.set(top, [...(aside.get(top) ?? []), ...starters])
  }
  const unwatch = watchFiles([...files.keys()], lookAt)
  const result = await run().finally(() => {
    unwatch()
    for (const file of files.keys()) lookAt(file)
  })
  return { ...result, stderr: result.stderr + Array.from(aside, ([top, starters]) => `${setAsideNote(top, starters)}\n`).join('') }
}
