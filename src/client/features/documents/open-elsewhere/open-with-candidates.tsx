/*
 * Turns the programs that can open a set of files into menu items, or into one disabled item that
 * says why there are none. A click opens the files one by one with the chosen program.
 */
import { AppWindow } from 'lucide-react'
import { useSharedFileOpenCandidates } from '../../../common/files/open/file-open-target.ts'
import { openFileWith, type OpenableFile } from '../../../common/files/open/open-outside.ts'
import { IconWithFallback } from '../../../common/files/open/open-target-icon.tsx'
import type { MenuComponents } from '../../../kit/ui/menu-components.ts'

type OpenWithCandidatesProps = {
  files: readonly OpenableFile[]
  menuComponents: MenuComponents
  /** Leaves out the default program. */
  others?: boolean
}

/** An item for each program that can open all of the files, with the default one first. */
export function OpenWithCandidates({ files, menuComponents: { Item }, others = false }: OpenWithCandidatesProps) {
  const { apps, isError, isPending } = useSharedFileOpenCandidates(files, true)
  // With A, B (default) and C, this gives B, A, C, or A, C if others is set. The sort is stable,
  // so the rest keep their order.
  const shown = apps
    .filter(({ isDefault }) => !(others && isDefault))
    .toSorted((one, other) => Number(other.isDefault) - Number(one.isDefault))
  // Only an empty list gets here: programs already found stay visible even while a search is
  // pending or after it failed.
  if (!shown.length) return <Item disabled>{isPending ? 'Looking…' : isError ? 'Couldn’t look for apps' : 'No other apps'}</Item>
  return shown.map(({ appName, appPath, iconUrl, isDefault }) => (
    <Item key={appPath} onClick={() => files.forEach((file) => openFileWith(file, appPath))}>
      <IconWithFallback className="size-4" fallback={<AppWindow size={16} />} src={iconUrl ?? undefined} />
      {isDefault ? `${appName} (default)` : appName}
    </Item>
  ))
}
