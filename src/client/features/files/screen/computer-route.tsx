import { useSearch } from '@tanstack/react-router'
import { useMemo } from 'react'
import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { folderOf } from '../../../../shared/host-path.ts'
import { arrivalViewOf } from '../page/looks.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { FilesScreen } from './files-screen.tsx'
import { filesStepIn, settleArrival } from './steps.ts'

/** Shows the content of a Files tab for its address. */
export function ComputerRoute() {
  const search = useSearch({ strict: false })
  const { isFileAlone, step } = useMemo(() => {
    const asked = filesStepIn(search)
    const isAlone = asked.file !== undefined && asked.tree === undefined
    // A file always has a folder to which the person can go back.
    const placed = isAlone ? { ...asked, tree: folderOf(expandHomePath(asked.file!, api?.homeDir)) } : asked
    return { isFileAlone: isAlone, step: settleArrival(placed, arrivalViewOf) }
  }, [search])
  return <FilesScreen isFileAlone={isFileAlone} step={step} />
}
