import { useAtomValue, useSetAtom } from 'jotai'
import { useEffect, useMemo } from 'react'
import { appsSeenAtAtom, appsSignedOutSince, railNewsAtom } from './apps-rail-mark.ts'
import { appsBySlug, appsBySlugAtom } from './apps-by-slug.ts'
import { useDirectory, useWorkspaceApps } from './use-apps.ts'

/** Keeps `appsBySlugAtom` up to date for the window's other screens. Renders nothing. */
export function KnownApps() {
  const [apps, directory] = [useWorkspaceApps(), useDirectory()]
  const known = useMemo(() => appsBySlug(directory, apps), [apps, directory])
  const keep = useSetAtom(appsBySlugAtom)
  useEffect(() => keep(known), [keep, known])
  const seenAt = useAtomValue(appsSeenAtAtom)
  const tellRail = useSetAtom(railNewsAtom)
  useEffect(() => tellRail(appsSignedOutSince(apps ?? [], seenAt) ? ['apps'] : []), [apps, seenAt, tellRail])
  return null
}
