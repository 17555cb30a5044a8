/*
 * Draws the page for one slug, which can belong to an app of the workspace or to a directory
 * service that isn't set up. `AppFront` looks the slug up in both lists and picks `WorkspaceApp`,
 * `ListedService`, a not-found note or a skeleton. The record being read is reported up from the
 * tools into its state, and from there to the tab's surface along with the app's name and
 * standing. Connecting and asking go through the hooks shared with the menus.
 */
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import { appMentionToken } from '@tesselwick/shared/prompt-text/app-mentions.ts'
import { useState, type ReactNode } from 'react'
import { ChevronDown } from 'lucide-react'
import type { CatalogMark } from '../../../../shared/apps/categories.ts'
import type { ListedApp } from '../../../../shared/apps/listed-app.ts'
import { appHref } from '../../../../shared/screen-routes.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Delayed } from '../../../kit/ui/delayed.tsx'
import { GlyphButton } from '../../../kit/ui/glyph-button.tsx'
import { Skeleton } from '../../../kit/ui/skeleton.tsx'
import { useWindow } from '../../../common/tabs/context.ts'
import { useTabSurface } from '../../../common/tabs/tab-surface.ts'
import type { Reading } from '../answers/reading.ts'
import { AppIcon } from '../app-icon.tsx'
import { AppMenuButton } from '../menus/app-menu.tsx'
import { useAskInDraft, useConnectFromDirectory } from '../menus/use-connect-from-directory.ts'
import { useDirectory, useWorkspaceApps } from '../use-apps.ts'
import { WorkingButton } from '../../../kit/ui/working-button.tsx'
import { AppTools } from './app-tools.tsx'
import { ConnectPanel } from './connect-panel.tsx'
import { appNeedOf } from './needs.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../../kit/ui/dropdown-menu.tsx'

type AppFrontProps = {
  slug: string
  /** Whether the tab is told which record is on screen. */
  reportsScreen: boolean
  onToApps: () => void
}

/** The page of one app: what it is, what the person still has to do, and what agents can do with it. */
export function AppFront({ onToApps, reportsScreen, slug }: AppFrontProps) {
  const [apps, directory] = [useWorkspaceApps(), useDirectory()]
  const app = apps?.find((one) => one.slug === slug)
  // An app is matched by its service, because its own slug may differ from the directory's, as
  // with a second account. An app without a service finds no entry. If no app has the slug, the
  // slug itself is taken as the directory's.
  const entry = directory?.find((one) => one.slug === (app ? app.service : slug))
  // Kept here and not beside the tools, because the tab's surface is set here.
  const [reading, setReading] = useState<Reading>()
  const shown = app ?? entry
  // Null while neither list has the slug, so the tab isn't told of an app without a name.
  useTabSurface('view', reportsScreen && shown ? viewOf({ app, entry, reading }) : null)
  // The order of the cases matters while the lists load. A directory entry is shown only once
  // `apps` is there, or an app that is set up would briefly look as if it weren't. The not-found
  // note waits for both lists. The `key` gives each slug a fresh `WorkspaceApp`, so no state
  // carries over from one app to the next.
  return (
    <div className="size-full scroll-fade overflow-y-auto outline-none" data-keyboard-home tabIndex={-1}>
      <div className="@container mx-auto w-[min(52rem,100%-3rem)] py-6">
        {app ? (
          <WorkspaceApp app={app} apps={apps ?? []} entry={entry} key={slug} onReading={setReading} onToApps={onToApps} />
        ) : apps && entry ? (
          <ListedService entry={entry} />
        ) : apps && directory ? (
          <div className="grid justify-items-center gap-3 py-20 text-center">
            <p className="text-base text-muted-foreground">There is no app called “{slug}” here.</p>
            <Button onClick={onToApps} size="sm" type="button">
              Show all apps
            </Button>
          </div>
        ) : (
          <Delayed>
            <div aria-hidden className="flex items-center gap-4">
              <Skeleton className="size-14 rounded-[14px]" />
              <Skeleton className="h-4 w-32" />
            </div>
          </Delayed>
        )}
      </div>
    </div>
  )
}

type Viewed = { app?: ListedApp | undefined; entry?: CatalogMark | undefined; reading?: Reading | undefined }

/**
 * Expects an app or an entry. The empty name and slug only satisfy the types when both are absent.
 */
function viewOf({ app, entry, reading }: Viewed): { screen: 'apps'; told: ViewContext } {
  const { name = '', slug = '' } = app ?? entry ?? {}
  const site = app?.site ?? (entry && `https://${entry.domain}`)
  // An app without a status is told as `untested`. `not-set-up` means that only the directory
  // knows the slug.
  const standing = app ? (app.status ?? 'untested') : 'not-set-up'
  // A missing site or reading is left out as a key, not sent as undefined.
  return { screen: 'apps', told: { screen: 'apps', app: { name, slug, standing, ...(site && { site }), ...(reading && { reading }) } } }
}

type HeadProps = { action?: ReactNode; icon?: string; menu?: ReactNode; name: string; site?: string; under: ReactNode }

/**
 * Shared by the pages of set-up apps and of directory services, which differ in the menu, the
 * action and the line under the name.
 */
const Head = ({ action, icon, menu, name, site, under }: HeadProps) => (
  <header className="flex min-w-0 flex-wrap items-center gap-x-4 gap-y-3 pb-5">
    <AppIcon icon={icon} name={name} site={site} size="xl" />
    <div className="min-w-32 flex-1">
      <div className="flex min-w-0 items-center gap-1">
        <h1 className="line-clamp-2 text-lg font-semibold wrap-anywhere" dir="auto" title={name}>
          {name}
        </h1>
        {menu}
      </div>
      {under}
    </div>
    {action}
  </header>
)

type WorkspaceAppProps = {
  app: ListedApp
  apps: readonly ListedApp[]
  entry?: CatalogMark
  onReading: (reading?: Reading) => void
  onToApps: () => void
}

/**
 * Anything the person still has to do comes first: as long as `appNeedOf` names a need, the
 * connect panel takes the place of the tools. After that, both MCP types list their tools, and the
 * other types offer a draft to an agent.
 */
function WorkspaceApp({ app, apps, entry, onReading, onToApps }: WorkspaceAppProps) {
  const { openPage, openScreen } = useWindow()
  const { connect, isConnecting } = useConnectFromDirectory()
  const { name, service, slug } = app
  const home = app.home ?? app.site
  // Without the check for undefined, all apps that lack a service would count as accounts of the
  // same one.
  const others = service === undefined ? [] : apps.filter((other) => other.slug !== slug && other.service === service)
  // Until this app has been connected, connecting another account of its service would lead back to this app.
  const hasAccount = app.status === 'connected' || app.account !== undefined || app.connection?.connectedAt !== undefined
  // The account switcher needs a directory entry, since connecting another account starts from
  // there, and either an account here or another app of the service. Otherwise the line shows the
  // account, or the endpoint if there is none.
  return (
    <>
      <Head
        action={
          home &&
          appNeedOf(app) !== 'web' && (
            <Button className="max-w-full" onClick={() => openPage(home, { newTab: true })} type="button">
              <span className="truncate">Open {name}</span>
            </Button>
          )
        }
        icon={app.icon ?? entry?.icon}
        menu={<AppMenuButton {...app} onRemoved={onToApps} />}
        name={name}
        site={app.site}
        under={
          entry && (hasAccount || others.length) ? (
            <AccountSwitcher
              account={app.account}
              connecting={isConnecting}
              onConnectAnother={() => connect(entry, { another: true })}
              onOpen={(other) => openScreen(appHref(other))}
              others={others}
            />
          ) : (
            <p className="truncate text-sm text-muted-foreground">{app.account ?? app.endpoint}</p>
          )
        }
      />
      {appNeedOf(app) ? (
        <ConnectPanel app={app} />
      ) : app.type === 'mcp' || app.type === 'mcp-local' ? (
        <AppTools app={app} onReading={onReading} />
      ) : (
        <AskForApp app={app} />
      )}
    </>
  )
}

/** Shown for an API or a website, because what those can do can't be listed. */
function AskForApp({ app: { name, needsGuide, slug, type } }: { app: ListedApp }) {
  const ask = useAskInDraft()
  const mention = appMentionToken(name, slug)
  // The guide comes first. Until it is finished, the page offers that task in place of a general
  // question.
  if (needsGuide)
    return (
      <div className="grid justify-items-start gap-3">
        <p className="text-base text-pretty text-soft-foreground">
          {name} is connected, but agents don’t know yet what it can do. One of them can find out and write a guide for the others.
        </p>
        <GlyphButton onClick={() => ask(`Find out what ${mention} can do, and finish its guide.`)} size="sm">
          Let an agent finish the guide
        </GlyphButton>
      </div>
    )
  // This draft holds the mention and a trailing space, so the person can type the question right
  // behind it.
  return (
    <div className="grid justify-items-start gap-3">
      <p className="text-base text-pretty text-soft-foreground">
        {type === 'web'
          ? `Agents use ${name} on its site, in the built-in browser, with your own sign-in.`
          : `Agents use ${name} through its API. Mention it in a chat and say what you’d like to know or get done.`}
      </p>
      <GlyphButton onClick={() => ask(`${mention} `)} size="sm">
        Ask about {name}
      </GlyphButton>
    </div>
  )
}

/** The page of a service that hasn't been set up yet. */
function ListedService({ entry }: { entry: CatalogMark }) {
  const { openPage } = useWindow()
  // A successful setup moves the person to the app's page or into a draft, so this component only
  // has to show that the call is running.
  const { connect, isConnecting } = useConnectFromDirectory()
  const { domain, home, icon, name, tagline } = entry
  return (
    <>
      <Head icon={icon} name={name} site={`https://${domain}`} under={<p className="text-sm text-muted-foreground">{domain}</p>} />
      <div className="grid justify-items-start gap-4">
        <p className="text-base text-pretty">{tagline}</p>
        <div className="flex flex-wrap gap-2">
          <WorkingButton isWorking={isConnecting} onClick={() => connect(entry)} size="sm" variant="brand">
            Connect
          </WorkingButton>
          <Button onClick={() => openPage(home ?? `https://${domain}`, { newTab: true })} size="sm" type="button" variant="outline">
            Open {name}
          </Button>
        </div>
      </div>
    </>
  )
}

/**
 * `others` excludes the account on screen, which is shown on the trigger instead.
 */
type AccountSwitcherProps = {
  account?: string
  /** The workspace's other accounts of the same service. */
  others: readonly { account?: string; name: string; slug: string }[]
  connecting: boolean
  onOpen: (slug: string) => void
  onConnectAnother: () => void
}

/**
 * An empty account name is treated like a missing one. Other accounts without a name are listed by
 * app name and slug, because apps of one service may share a name while the slug tells them apart.
 * Connecting is disabled while a setup runs, so a second one can't be started from here.
 */
const AccountSwitcher = ({ account, connecting, onConnectAnother, onOpen, others }: AccountSwitcherProps) => (
  <DropdownMenu>
    <DropdownMenuTrigger asChild>
      <button
        className="-ml-1.5 flex max-w-full items-center gap-1 rounded-sm px-1.5 text-sm text-muted-foreground select-none hover:bg-accent data-popup-open:bg-accent"
        type="button"
      >
        <span className="truncate">{account || 'Account not named yet'}</span>
        <ChevronDown className="flex-none" size={12} />
      </button>
    </DropdownMenuTrigger>
    <DropdownMenuContent align="start">
      {others.map((other) => (
        <DropdownMenuItem key={other.slug} onSelect={() => onOpen(other.slug)}>
          {other.account || `${other.name} (${other.slug})`}
        </DropdownMenuItem>
      ))}
      {others.length > 0 && <DropdownMenuSeparator />}
      <DropdownMenuItem disabled={connecting} onSelect={onConnectAnother}>
        Connect another account
      </DropdownMenuItem>
    </DropdownMenuContent>
  </DropdownMenu>
)
