import { useAtom, useAtomValue } from 'jotai'
import { useEffect } from 'react'
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { withoutKeys } from '@tesselwick/shared/without-keys.ts'
import { appHref } from '../../../../shared/screen-routes.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { useWindow, type WindowContextValue } from '../../../common/tabs/context.ts'
import { AppIcon } from '../app-icon.tsx'
import { useWorkspaceApps } from '../use-apps.ts'
import { settledSignIns, signInsWaitingAtom } from './waiting.ts'

/** Reports the end of an app's sign-in. If no chat is waiting for it, also returns to the app's page. */
function useSignInLanding(openScreen: WindowContextValue['openScreen']): void {
  const apps = useWorkspaceApps()
  const [waiting, setWaiting] = useAtom(signInsWaitingAtom)
  useEffect(() => {
    const settled = apps ? settledSignIns(waiting, apps) : []
    if (!settled.length) return
    setWaiting((now) =>
      withoutKeys(
        now,
        settled.map(({ app }) => app.slug),
      ),
    )
    for (const { app, inChat, isConnected } of settled) {
      if (!isConnected) continue
      const { icon, name, site, slug } = app
      toast.success(`Connected ${name}`, {
        description: `${APP_NAME} can use it in your chats now.`,
        icon: <AppIcon icon={icon} name={name} site={site} size="sm" />,
      })
      if (!inChat) openScreen(appHref(slug))
    }
  }, [apps, openScreen, setWaiting, waiting])
}

/** Follows the list of apps only while one of the window's sign-ins is waiting. */
export function SignInLanding() {
  const isWaiting = Object.keys(useAtomValue(signInsWaitingAtom)).length > 0
  return isWaiting && <Landing />
}

function Landing() {
  useSignInLanding(useWindow().openScreen)
  return null
}
