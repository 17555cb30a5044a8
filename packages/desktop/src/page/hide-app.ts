/** What an extension asks the app, through the app's own extension. */
export type ExtensionAsk =
  | { tab: { address: string; isActive: boolean } }
  | { access: { origins: string[]; permissions: string[] } }
  /** The extension asks what its `onInstalled` listeners should be told. */
  | { news: true }
  | { call: TabCall }

/** A call that acts on tabs or windows, as plain values. */
type TabCall = { api: 'tabs' | 'windows'; name: string; given: unknown[] }

/**
 * Runs first in an extension's worker and in each of its pages. The app's windows are windows of the same browser, so an extension that
 * closes all tabs would otherwise close them. `ownHosts` are those from which the windows load. It is sent as text, so it may use nothing from
 * outside itself.
 */
export function hideApp(helper: string, ownHosts: string[]) {
  type Api = Record<string, unknown>
  type Call = (...given: unknown[]) => unknown
  type Tab = { id?: number; windowId?: number }
  type Window = { id?: number; type?: string; tabs?: Tab[] }
  type Chrome = {
    tabs?: Api
    windows?: Api
    runtime?: Api
    permissions?: Api
    management?: Api
    proxy?: { settings: Api }
    tesselwick?: boolean
  }
  const { chrome } = globalThis as unknown as { chrome?: Chrome }
  const { tabs, windows, runtime, permissions, management, proxy } = chrome ?? {}
  if (!chrome || !tabs || !windows || !runtime || chrome.tesselwick) return
  Object.defineProperty(chrome, 'tesselwick', { value: true })

  const native = (api: Api, name: string) => (api[name] as Call).bind(api)
  const allWindows = native(windows, 'getAll') as (options: object) => Promise<Window[]>
  const sendMessage = native(runtime, 'sendMessage') as (to: string, message: object) => Promise<{ value?: unknown; error?: string }>
  const createWindow = native(windows, 'create')
  const ownAddress = native(runtime, 'getURL') as (path: string) => string
  async function hidden() {
    const own = (await allWindows({ populate: true })).filter(({ type }) => type === 'app')
    return { windows: new Set(own.map(({ id }) => id)), tabs: new Set(own.flatMap((window) => (window.tabs ?? []).map(({ id }) => id))) }
  }
  /** Extensions may pass a callback as the last argument, instead of using the promise. */
  const replace = (api: Api, name: string, work: Call) => {
    if (typeof api[name] !== 'function') return
    api[name] = (...given: unknown[]) => {
      const done = typeof given.at(-1) === 'function' ? (given.pop() as Call) : undefined
      const answer = Promise.resolve().then(() => work(...given))
      if (!done) return answer
      answer.then(done, () => done())
    }
  }
  async function ask(asked: ExtensionAsk) {
    const { value, error } = await sendMessage(helper, asked)
    if (error !== undefined) throw new Error(error)
    return value
  }

  const isOwnPage = (address: string) => address.startsWith(ownAddress(''))
  async function openTab({ url = 'about:blank', active = true }: { url?: string; active?: boolean } = {}) {
    const address = /^[a-z][a-z\d+.-]*:/i.test(url) ? url : ownAddress(url)
    // An extension's own pages don't load in the app's tabs.
    if (isOwnPage(address)) return ((await createWindow({ type: 'popup', url: address })) as Window).tabs?.[0]
    await ask({ tab: { address, isActive: active } })
    return {
      id: -1,
      index: 0,
      windowId: -1,
      url: address,
      pendingUrl: address,
      active,
      highlighted: active,
      pinned: false,
      incognito: false,
    }
  }
  replace(tabs, 'create', (options) => openTab(options as { url?: string }))
  replace(windows, 'create', async (options) => {
    const { url, type } = (options ?? {}) as { url?: string | string[]; type?: string }
    const addresses = [url ?? []].flat().map((one) => (/^[a-z][a-z\d+.-]*:/i.test(one) ? one : ownAddress(one)))
    if (addresses.length && addresses.every(isOwnPage)) {
      const { focused, height, left, top, width } = options as Record<string, unknown>
      // A window could also be made of one of the app's tabs.
      return createWindow({
        __proto__: null,
        focused,
        height,
        left,
        top,
        width,
        tabId: undefined,
        type: type === 'panel' ? type : 'popup',
        url,
      })
    }
    return { id: -1, type: 'normal', tabs: await Promise.all(addresses.map((one) => openTab({ url: one }))) }
  })
  replace(runtime, 'openOptionsPage', () => {
    const { options_ui: shown, options_page: page } = native(runtime, 'getManifest')() as {
      options_ui?: { page: string }
      options_page?: string
    }
    return openTab({ url: shown?.page ?? page })
  })
  const news = runtime.onInstalled as Api | undefined
  if (news) {
    // The browser takes each load for an install, so extensions would greet the person at every start.
    const heard = new Map<unknown, Call>()
    const [add, remove] = [native(news, 'addListener'), native(news, 'removeListener')]
    news.addListener = (hear: Call) => {
      if (heard.has(hear)) return
      heard.set(hear, () => void ask({ news: true }).then(hear, () => {}))
      add(heard.get(hear))
    }
    news.removeListener = (hear: unknown) => {
      remove(heard.get(hear))
      heard.delete(hear)
    }
    news.hasListener = (hear: unknown) => heard.has(hear)
  }
  if (permissions) {
    const holds = native(permissions, 'contains')
    // An extension never gets access to files, so asking for all URLs means all web addresses.
    const contains = (asked: { origins?: string[]; permissions?: string[] } = {}) =>
      holds({ ...asked, ...(asked.origins && { origins: asked.origins.map((one) => (one === '<all_urls>' ? '*://*/*' : one)) }) })
    replace(permissions, 'contains', (asked) => contains(asked as { origins?: string[] }))
    replace(permissions, 'request', async (asked) => {
      const { origins = [], permissions: names = [] } = (asked ?? {}) as { origins?: string[]; permissions?: string[] }
      return (await contains({ origins, permissions: names })) || ask({ access: { origins, permissions: names } })
    })
  }

  if (proxy) {
    type Given = { value?: { rules?: { bypassList?: string[] } } }
    const set = native(proxy.settings, 'set')
    // The list may say `<-loopback>`, so that pages of this computer use the proxy, too. What stands after it holds nevertheless.
    replace(proxy.settings, 'set', (given) => {
      const { value } = given as Given
      const { bypassList } = value?.rules ?? {}
      const direct = bypassList && Array.from(new Set([...bypassList, ...ownHosts]))
      return set(direct ? { ...(given as Given), value: { ...value, rules: { ...value?.rules, bypassList: direct } } } : given)
    })
  }

  // Without the permission to manage other extensions, `management` only has what concerns the extension itself.
  if (typeof management?.['getAll'] === 'function') {
    const all = native(management, 'getAll')
    replace(management, 'getAll', async () => ((await all()) as { id: string }[]).filter(({ id }) => id !== helper))
    // If an extension could turn off the app's own one, extensions would see the app's windows again.
    for (const name of Object.keys(management)) {
      if (typeof management[name] !== 'function' || name === 'getAll') continue
      const call = native(management, name)
      replace(management, name, (...given) => {
        if (given[0] === helper) throw new Error(`Failed to find extension with id ${helper}.`)
        return call(...given)
      })
    }
  }

  const query = native(tabs, 'query')
  replace(tabs, 'query', async (options) => {
    const own = await hidden()
    return ((await query(options ?? {})) as Tab[]).filter(({ id }) => !own.tabs.has(id))
  })
  replace(windows, 'getAll', async (options) => (await allWindows((options ?? {}) as object)).filter(({ type }) => type !== 'app'))
  for (const name of ['getLastFocused', 'getCurrent']) {
    const get = native(windows, name)
    replace(windows, name, async (options) => {
      const found = (await get(options ?? {})) as Window
      if (found.type === 'app') throw new Error('No current window')
      return found
    })
  }
  // Everything else happens outside, since the extension's scripts can change whatever would be checked here.
  const handOver = (kind: TabCall['api'], api: Api, free: string[]) => {
    for (const name of Object.keys(api))
      if (!free.includes(name)) replace(api, name, (...given) => ask({ call: { api: kind, name, given } }))
  }
  handOver('tabs', tabs, ['create', 'query', 'getCurrent', 'sendMessage', 'connect'])
  handOver('windows', windows, ['create', 'getAll', 'getCurrent', 'getLastFocused'])
}

/**
 * Runs in the app's own extension, which calls the browser for others. So a call can't reach the app's windows, whatever the extension that
 * makes it does to its own scripts. It is sent as text, so it may use nothing from outside itself.
 */
export async function callForExtension({ api, name, given }: TabCall): Promise<unknown> {
  type Window = { id: number; type: string; tabs?: { id: number }[] }
  type Calls = Record<string, (...given: unknown[]) => Promise<unknown>>
  const { chrome } = globalThis as unknown as { chrome: Record<TabCall['api'], Calls> }
  const what = api === 'tabs' ? 'tab' : 'window'
  const idsIn = (value: unknown, isId = true): number[] => {
    if (typeof value === 'number') return isId ? [value] : []
    if (Array.isArray(value)) return value.flatMap((one) => idsIn(one, isId))
    if (typeof value !== 'object' || value === null) return []
    return Object.entries(value).flatMap(([key, one]) => idsIn(one, /^(?:tab|window)Ids?$/.test(key)))
  }
  const ids = idsIn(given)
  if (!['tabs', 'windows'].includes(api) || !Object.hasOwn(chrome[api], name) || !ids.length) throw new Error(`No ${what} is in front`)
  const own = ((await chrome.windows.getAll({ populate: true })) as Window[]).filter(({ type }) => type === 'app')
  const hidden = new Set(own.flatMap(({ id, tabs = [] }) => [id, ...tabs.map((tab) => tab.id)]))
  // A negative number means the window in front, which can be the app's.
  const found = ids.find((id) => id < 0 || hidden.has(id))
  if (found !== undefined) throw new Error(`No ${what} with id: ${found}.`)
  return chrome[api][name](...given)
}
