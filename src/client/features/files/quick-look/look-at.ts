import { atom } from 'jotai'
import { getComputerFileUrl } from '../../../../shared/app-files.ts'
import type { DraftPath } from '../../../../shared/drafts.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import type { LookTarget } from './look-panel.tsx'

const lookAtom = atom<{ target: LookTarget; from: Element | null } | undefined>(undefined)

/** What the window shows in its preview, above all screens. Set it to undefined to close the panel. */
export const lookAtAtom = atom(
  (get) => get(lookAtom)?.target,
  (_get, set, target: LookTarget | undefined) => set(lookAtom, target && { target, from: document.activeElement }),
)

/** The element that was clicked, from which the panel grows. */
export const lookedFromAtom = atom((get) => get(lookAtom)?.from ?? null)

/** A preview of the file or folder at a path. */
export function lookTargetAt({ kind, path }: DraftPath): LookTarget {
  const name = nameOf(path)
  if (kind === 'folder') return { kind, folder: { hostPath: path, name } }
  return { kind, tab: { filename: name, hostPath: path, url: getComputerFileUrl({ hostPath: path }) } }
}
