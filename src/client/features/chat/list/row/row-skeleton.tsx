import { Skeleton } from '../../../../kit/ui/skeleton.tsx'
import { ROW_HEIGHTS, type RowDensity } from '../row-density.tsx'

/** A placeholder for a chat's row, with the same height. */
export const RowSkeleton = ({ density, peekWidth, titleWidth }: { density: RowDensity; peekWidth: string; titleWidth: string }) => (
  <div className="overflow-hidden py-2 pr-2.5 pl-4.5" style={{ height: ROW_HEIGHTS[density] }}>
    <Skeleton className="my-1 h-2.5" style={{ width: titleWidth }} />
    {density !== 'one' && <Skeleton className="mt-2 h-2" style={{ width: peekWidth }} />}
    {density === 'three' && <Skeleton className="mt-2 h-2" style={{ width: '40%' }} />}
  </div>
)
