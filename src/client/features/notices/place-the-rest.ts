import type { Notice } from '../../../../main/notices/notice.ts'
import { nameOf } from '../../../shared/host-path.ts'
import { reasonOf } from '../../common/base/rpc/reason-of.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { saidWhilePlacing } from '../files/actions/said-while-placing.ts'
import { toast } from '../../kit/ui/toast/index.ts'

type Placing = Extract<Notice['action'], { place: unknown }>['place']

/**
 * What the buttons of notices are doing, and what they have done although something else failed. A notice stays until everything is in its
 * place, but another press must not copy anything twice.
 */
const presses = new Map<string, { isUnderWay: boolean; placed: Set<string> }>()

/** Copies or moves what was missing when the app ended. Whatever has one of the names by now stays, and the new thing gets a number. */
export async function placeTheRest({ folder, op, paths: missing }: Placing, noticeId: string): Promise<void> {
  const press = presses.get(noticeId) ?? { isUnderWay: false, placed: new Set() }
  if (press.isUnderWay) return
  presses.set(noticeId, press)
  press.isUnderWay = true
  const failed = op === 'copy' ? 'Couldn’t copy the rest' : 'Couldn’t move the rest'
  const paths = missing.filter((at) => !press.placed.has(at))
  try {
    const clashes = await rpcClient.files.clashes.call({ op, folder, paths })
    const resolutions = Object.fromEntries(clashes.map(({ path }) => [path, 'keep-both' as const]))
    const { failure, placed } = await saidWhilePlacing({ folder, op, paths }, () =>
      rpcClient.files[op === 'copy' ? 'copyInto' : 'moveInto'].call({ folder, paths, resolutions }),
    )
    for (const { from } of placed) press.placed.add(from)
    if (failure !== null) return void toast.error(failed, { description: failure })
    if (placed.length) toast(`Everything is in “${nameOf(folder)}” now`)
    await rpcClient.notices.dismiss.call({ id: noticeId })
  } catch (error) {
    toast.error(failed, { description: reasonOf(error) })
  } finally {
    press.isUnderWay = false
  }
}
