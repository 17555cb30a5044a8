/*
 * Finds the app that the current address names and renders its front, keyed by slug so that moving
 * to another app starts with fresh state. Any other screen renders nothing.
 */
import { useLocation, useRouter } from '@tanstack/react-router'
import { APPS_HREF, matchScreen } from '../../../../shared/screen-routes.ts'
import { useGroupTab } from '../../../common/tabs/group-tab.ts'
import { AppFront } from './app-front.tsx'

export function AppRoute() {
  const tab = useGroupTab()
  const { history } = useRouter()
  const screen = matchScreen(useLocation({ select: ({ href }) => href }))
  if (screen.kind !== 'app') return null
  return (
    <AppFront
      key={screen.slug}
      onToApps={() => {
        // Going back is tried only inside a tab that has history. Elsewhere the list of apps is
        // pushed, so the button still leads somewhere.
        if (tab && history.canGoBack()) history.back()
        else history.push(APPS_HREF)
      }}
      reportsScreen={!tab}
      slug={screen.slug}
    />
  )
}
