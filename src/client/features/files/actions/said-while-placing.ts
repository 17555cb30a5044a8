import { createElement } from 'react'
import { nameOf } from '../../../../shared/host-path.ts'
import { Spinner } from '../../../kit/ui/spinner.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'

/** After this long, the person is told that the work is still going on. */
const SLOW_MS = 1000

type Placing = { op: 'copy' | 'move'; folder: string; paths: readonly string[] }

let count = 0

/** Says what is being copied or moved for as long as that takes, if it takes long. */
export async function saidWhilePlacing<Value>({ folder, op, paths }: Placing, work: () => Promise<Value>): Promise<Value> {
  const id = `files-placing-${++count}`
  const what = paths.length === 1 ? `“${nameOf(paths[0])}”` : `${paths.length} items`
  let isSaid = false
  const timer = setTimeout(() => {
    isSaid = true
    const running = `${op === 'copy' ? 'Copying' : 'Moving'} ${what} into “${nameOf(folder)}”`
    toast(running, { id, duration: Infinity, icon: createElement(Spinner, { delay: 0 }) })
  }, SLOW_MS)
  try {
    return await work()
  } finally {
    clearTimeout(timer)
    if (isSaid) toast.dismiss(id)
  }
}
