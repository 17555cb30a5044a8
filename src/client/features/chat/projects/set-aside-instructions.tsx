/*
 * Looks for another copy of a project's AGENTS.md, reads it and offers its text in place of the
 * current instructions. Nothing is rendered until both the copy and its content are there.
 */
import { skipToken, useQuery } from '@tanstack/react-query'
import { splitFrontMatter } from '@tesselwick/shared/front-matter.ts'
import { joinHostPath } from '../../../../shared/host-path.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { useSetAside } from '../../documents/set-aside/use-set-aside.ts'
import { InstructionsAsTheyAre } from './instructions-as-they-are.tsx'
import type { ListedProject } from './state/projects-query.ts'

type SetAsideInstructionsProps = { project: ListedProject; onUse: (instructions: string) => Promise<unknown> }

/** Offers instructions that a sync service has put beside the current ones, because they were changed on two computers. */
export function SetAsideInstructions({ onUse, project }: SetAsideInstructionsProps) {
  const file = joinHostPath(project.folder, 'AGENTS.md')
  // Stays undefined for a project without leftAt.
  const others = project.leftAt?.map((folder) => joinHostPath(folder, 'AGENTS.md'))
  const { copy, settle } = useSetAside(file, { changed: project.instructions, isFromAnywhere: true, others })
  // With skipToken the query doesn't run, so no file is read until there is a copy.
  const { data } = useQuery(rpcClient.files.read.queryOptions({ input: copy ? { path: copy.path } : skipToken }))
  if (!copy || !data) return null
  const split = splitFrontMatter(data.content.replaceAll('\r\n', '\n'))
  // If the front matter can't be split off, the whole text is offered.
  const instructions = (split.ok ? split.body : data.content).trim()
  // Settling waits until onUse has succeeded. A rejection is swallowed here and leaves the copy
  // unsettled, so onUse has to report its own errors.
  return (
    <div className="flex flex-wrap items-center gap-2 text-sm" role="status">
      <span className="flex-1">These were changed on two computers. Your sync service also kept this version:</span>
      <Button onClick={() => void onUse(instructions).then(settle, () => {})} size="sm">
        Use this one
      </Button>
      <Button onClick={settle} size="sm" variant="ghost">
        Keep the current one
      </Button>
      <InstructionsAsTheyAre>{instructions}</InstructionsAsTheyAre>
    </div>
  )
}
