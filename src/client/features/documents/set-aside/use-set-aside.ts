import { useAtom } from 'jotai'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { SetAside } from '../../../../../main/files/text/set-aside.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import { keptAtom } from '../../../common/base/kept-state.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { isOwnWrite } from '../../../common/files/live/own-writes.ts'

/** The versions that are in their file by now, or that the person has dismissed. Each is only offered once. */
const settledAtom = keptAtom<readonly string[]>('view', 'set-aside-settled.v1', [])
const MOST_SETTLED = 500
/** Editors and sync services have finished by then. While the person types, nobody looks. */
const QUIET_MS = 2000

type Watched = {
  /** Another value means that the file has changed. */
  changed: unknown
  /** Also offer what comes from another computer while the file is open. Otherwise only that one does, so that nothing is added twice. */
  isFromAnywhere?: boolean
  /** Places elsewhere where a version of the file may be. */
  others?: readonly string[] | undefined
}

/** Finds what a sync service has set aside of an open file: at first everything, and then what was saved on this computer. */
export function useSetAside(hostPath: string, { changed, isFromAnywhere = false, others }: Watched) {
  const [settled, setSettled] = useAtom(settledAtom)
  const [offered, setOffered] = useState<readonly SetAside[]>([])
  const isOpening = useRef(true)
  const settle = (copies: readonly SetAside[]) =>
    setSettled((before) => Array.from(new Set([...before, ...copies.map(keyOf)])).slice(-MOST_SETTLED))
  const take = useEffectEvent((found: readonly SetAside[]) => {
    const isAny = isFromAnywhere || isOpening.current
    isOpening.current = false
    const merged = found.filter((copy) => copy.isMerged && !settled.includes(keyOf(copy)))
    if (merged.length) settle(merged)
    setOffered((before) =>
      found.filter((copy) => !copy.isMerged && (isAny || isOwnWrite(copy.version) || before.some((one) => keyOf(one) === keyOf(copy)))),
    )
  })
  const lookUp = useEffectEvent(() => rpcClient.files.setAside.call({ path: hostPath, ...(others && { others: [...others] }) }))
  useEffect(() => {
    let isOver = false
    const look = () =>
      lookUp().then(
        (found) => isOver || take(found),
        () => {}, // The file's own view says why it can't be read.
      )
    const timer = setTimeout(() => void look(), isOpening.current ? 0 : QUIET_MS)
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [changed, hostPath])
  const copy = offered.find((one) => !settled.includes(keyOf(one)))
  return { copy, settle: () => copy && settle([copy]) }
}

/** Its folder may move. */
const keyOf = ({ path, version }: SetAside) => `${version} ${nameOf(path)}`
