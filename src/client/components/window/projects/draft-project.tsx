import { useAtomValue, useStore } from 'jotai'
import { useEffect, type ReactNode } from 'react'
import type { Draft } from '../../../../shared/drafts.ts'
import { applyDraftOpsAtom } from '../../../atoms/drafts.ts'
import { captureException } from '../../../lib/exception-capture/capture.ts'
import { inUse, useProject, useProjects } from '../../../lib/projects/projects-query.ts'
import { useIsFloating } from '../compose-windows/floating.ts'
import { newChatBoxesAtom } from '../new-chat/boxes.ts'
import { ProjectPill } from './mark/project-mark.tsx'
import { pickNewChatProject } from './open-project.ts'
import { askForNewProject } from './project-modals.ts'
import { AddProjectChip, ProjectPicker } from './project-picker.tsx'
import { ProjectRoom } from './project-room.tsx'
import { projectNamedIn } from './suggested-project.ts'

type DraftProjectProps = { draft?: Draft; tabId: string }

/** The project that the new chat of a tab goes into, with the way to another one. */
function useDraftProject({ draft, tabId }: DraftProjectProps) {
  const store = useStore()
  const picked = useAtomValue(newChatBoxesAtom)[tabId]?.projectId
  const isSuggested = draft?.projectSource === 'suggested'
  const kept = useProject(draft ? draft.projectId : picked)
  // A chat begun in a retired one goes into none.
  const project = kept?.retired ? undefined : kept
  const choose = (id: string | undefined) => {
    pickNewChatProject(store, { projectId: id, tabId })
    if (!draft) return
    const set = { ...(id !== undefined && { projectId: id }), projectSource: 'chosen' as const }
    store
      .set(applyDraftOpsAtom, [{ type: 'update', id: draft.id, set, ...(id === undefined && { unset: ['projectId' as const] }) }])
      .catch(captureException)
  }
  const choosing = (trigger: ReactNode) => (
    <ProjectPicker
      chosen={new Set(project && !isSuggested ? [project.id] : [])}
      onNew={(name) => askForNewProject({ ...(draft && { draft: draft.id }), name })}
      onToggle={(id) => choose(id === project?.id && !isSuggested ? undefined : id)}
    >
      {trigger}
    </ProjectPicker>
  )
  return { choosing, isSuggested, project }
}

/** Over the box of a new chat: the project that was chosen for it, or the greeting. */
export function NewChatHead({ children, ...of }: DraftProjectProps & { children: ReactNode }) {
  const { choosing, isSuggested, project } = useDraftProject(of)
  return project && !isSuggested ? <ProjectRoom choosing={choosing} project={project} /> : children
}

/** Under it, while none was chosen: what its words suggest, and the way to choose one. A small window has no other place for it. */
export function DraftProject({ draft, tabId }: DraftProjectProps) {
  const { choosing, isSuggested, project } = useDraftProject({ draft, tabId })
  const isFloating = useIsFloating()
  return (
    <>
      {draft && <ProjectSuggestion draft={draft} />}
      {(!project || isSuggested || isFloating) && (
        <div className="mx-auto flex w-[min(var(--transcript-column)+26px,100%-24px)] px-[13px] pt-2.5">
          {choosing(
            project ? (
              <button aria-label={`Project: ${project.name}`} className="flex rounded-full hover:opacity-85" type="button">
                <ProjectPill project={project} quiet={isSuggested} />
              </button>
            ) : (
              <AddProjectChip />
            ),
          )}
        </div>
      )}
    </>
  )
}

/** Files a draft under the project whose name stands in its words, until the person chooses one themselves. */
function ProjectSuggestion({ draft: { id, projectId, projectSource, words } }: { draft: Draft }) {
  const { set } = useStore()
  const projects = useProjects()
  const wanted = projectSource === 'chosen' ? projectId : projectNamedIn(words, inUse(projects))?.id
  useEffect(() => {
    if (projectSource === 'chosen' || wanted === projectId) return
    const change =
      wanted === undefined
        ? { set: {}, unset: ['projectId' as const, 'projectSource' as const] }
        : { set: { projectId: wanted, projectSource: 'suggested' as const } }
    set(applyDraftOpsAtom, [{ type: 'update', id, ...change }]).catch(captureException)
  }, [id, projectId, projectSource, set, wanted])
  return null
}
