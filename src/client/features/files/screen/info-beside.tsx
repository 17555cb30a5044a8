import { FileInfoCard } from '../../../common/files/info/file-info-card.tsx'
import { useFileItem, type InfoItem } from '../../../common/files/info/info-item.ts'
import { infoItemOf } from '../menus/row-facts.ts'
import { useIsPictureCovered } from './picked-instead.tsx'
import { usePickedRows, type Picked, type PickedRows } from './picked-rows.ts'

/** The items for which the information card was opened, and the selection at that time. */
export type AskedInfo = { items: readonly InfoItem[]; picked: Picked }

type InfoBesideProps = {
  asked: AskedInfo
  file: string | undefined
  onClose: () => void
  rows: PickedRows
}

/** The information card. It keeps showing the items for which it was opened until the selection changes. */
export function InfoBeside({ asked, file, onClose, rows }: InfoBesideProps) {
  const picked = usePickedRows(rows)
  const open = useFileItem(file)
  const isCovered = useIsPictureCovered(file, rows)
  const isAsked = picked === asked.picked && asked.items.length > 0
  const ofFile = open ? [open] : []
  const ofPicked = picked.flatMap(({ entry, hostPath }) => infoItemOf(entry, hostPath))
  const isOfFile = file !== undefined && picked.length < 2 && !isCovered
  const items = isAsked ? asked.items : isOfFile ? ofFile : ofPicked
  return <FileInfoCard askedFor={isAsked ? asked.items[0].hostPath : undefined} items={items} onClose={onClose} />
}
