import { useRouter, useSearch } from '@tanstack/react-router'
import { useCallback } from 'react'
import { SCREEN_ROUTES } from '../../../shared/screen-routes.ts'
import { ActivityPage, type ActivitySearch } from '../../features/activity/activity-page.tsx'
import { isShow } from '../../features/activity/timeline/filters.ts'
import type { AppRouter } from '../../common/tabs/routers/create-router.ts'

type Given = Readonly<Record<string, unknown>>

/** The router parses a search for a number as a number. */
function textIn(search: Given, key: string): string | undefined {
  const value = search[key]
  return (typeof value === 'string' ? value : value === undefined ? '' : JSON.stringify(value)) || undefined
}
const searchIn = (search: Given): ActivitySearch => ({
  item: textIn(search, 'item'),
  q: textIn(search, 'q'),
  show: isShow(search.show) ? search.show : undefined,
})

/** The Activity page. Its filter, search and open row are only stored in the address. */
export function ActivityRoute() {
  const router = useRouter() as unknown as AppRouter
  const { item, q = '', show } = searchIn(useSearch({ strict: false }))
  const onSearch = useCallback(
    (change: ActivitySearch) => {
      // Use the latest address, since several changes may follow each other before the next render.
      const kept = Object.entries({ ...searchIn(router.latestLocation.search), ...change }).filter(([, value]) => value)
      void router.navigate({ to: SCREEN_ROUTES.activity, search: Object.fromEntries(kept), replace: true })
    },
    [router],
  )
  return <ActivityPage item={item} onSearch={onSearch} q={q} show={show} />
}
