import { atom } from 'jotai'
import { getComputerFileUrl } from '../../../../shared/app-files.ts'
import type { DraftPath } from '../../../../shared/drafts.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import type { LookTarget } from './look-panel.tsx'

const lookAtom = atom<{ target: LookTarget; from: Element | null } | undefined>(undefined)

/** What the window gives a quick look at, over all its screens; nothing puts the panel away. */
export const lookAtAtom = atom(
  (get) => get(lookAtom)?.target,
  (_get, set, target: LookTarget | undefined) => set(lookAtom, target && { target, from: document.activeElement }),
)

/** What was pressed for it, out of which the panel grows. */
export const lookedFromAtom = atom((get) => get(lookAtom)?.from ?? null)

/** A look at what lies at a path. */
export function lookTargetAt({ kind, path }: DraftPath): LookTarget {
  const name = nameOf(path)
  if (kind === 'folder') return { kind, folder: { hostPath: path, name } }
  return { kind, tab: { filename: name, hostPath: path, url: getComputerFileUrl({ hostPath: path }) } }
}
