import { pathParent } from '../../../../../common/files/listing/listing-index.ts'

type Standing = {
  /** The folder of the first column. */
  columnsFrom: string
  /** The current folder. */
  folder: string
  selectedPath: string | null
  /** Several rows are selected, so none of them opens as a column. */
  isSeveral: boolean
}
type ColumnsTrail = {
  paths: readonly string[]
  /** The column that contains the selected entry, or else the last one. */
  active: string
  /** Whether the selected entry is in one of the columns. */
  isStanding: boolean
}

/** The columns from the first folder down to the selected entry. A selected folder gets a column of its own. */
export function columnsTrailOf({ columnsFrom, folder, isSeveral, selectedPath }: Standing): ColumnsTrail {
  const isStanding = selectedPath !== null && selectedPath !== columnsFrom && selectedPath.startsWith(columnsFrom)
  const to = isStanding ? (isSeveral ? pathParent(selectedPath) : selectedPath) : folder.startsWith(columnsFrom) ? folder : columnsFrom
  const paths = [columnsFrom]
  for (let end = to.indexOf('/', columnsFrom.length); end >= 0; end = to.indexOf('/', end + 1)) paths.push(to.slice(0, end + 1))
  return { active: isStanding ? pathParent(selectedPath) : paths.at(-1)!, isStanding, paths }
}
