/*
 * Keeps the partitions by name and ties the guests that load in them to their rules. When a part
 * of a guest attaches, the companion hands it to the partition that the guest names, which sets up
 * requests, identity and scripts for it. A change of rules travels the other way, through a
 * callback that applies them to the parts already there. The map of attached guests is the shared
 * state: downloads, document headers, permissions and stored data find their guest in it. A
 * guest's own page has to attach before its frames and workers, since that creates its entry.
 */
import { randomUUID } from 'node:crypto'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { GUEST_ADDRESS } from '../../page/guest-address.ts'
import { createPartitionRules, type PartitionRules } from '../../partition-rules.ts'
import type { DesktopOptions } from '../../types/desktop.ts'
import type { Bridge } from '../../types/bridge.ts'
import type { Identity, Partition, Partitions } from '../../types/partitions.ts'
import type { GuestsRoom } from '../guests/guests.ts'
import type { GuestCompanion, GuestPart } from '../guests/held-guest.ts'
import type { HelperExtension } from '../helper-extension.ts'
import type { Pipe, Session } from '../pipe.ts'
import type { WindowsRoom } from '../windows.ts'
import { createCertificates } from './certificates.ts'
import { createDeviceTurns, type DeviceTurns } from './device-turns.ts'
import { answerDocumentHeaders } from './document-headers.ts'
import { createDownloads } from './downloads.ts'
import type { LocalFiles } from './local-files.ts'
import { createPermissions, type GuestPermissions } from './permissions.ts'
import { createGuestRequests, type GuestRequests } from './requests.ts'
import { followDocuments, type RuledGuest } from './ruled-guest.ts'
import { createScript, type HeldScript } from './scripts.ts'
import { createStored } from './stored.ts'

type PartitionsOptions = {
  pipe: Pipe
  /** The origin of the app's own pages. */
  appOrigin: string
  windows: WindowsRoom
  guests: GuestsRoom
  files: LocalFiles
  helper: HelperExtension
  bridge: Bridge
  /** The folder for incomplete downloads. */
  folder: string
  logger: Logger
  placeForOwnDownload: DesktopOptions['placeForOwnDownload']
}

/** What the guests' room tells a partition. */
type OwnPartition = Partition & {
  rules: PartitionRules
  guests: Map<RuledGuest, GuestRequests>
  attached(one: RuledGuest, part: GuestPart): void
  permits: GuestPermissions['permits']
}

/**
 * Other parts, such as workers, still get the identity and the request rules, but no guest
 * scripts.
 */
const hasPage = ({ kind }: GuestPart) => kind === 'page' || kind === 'iframe'

export function createPartitions(options: PartitionsOptions): Partitions {
  const { appOrigin, bridge, pipe, guests, folder, helper, logger, placeForOwnDownload } = options
  const open = new Map<string, OwnPartition>()
  const downloads = createDownloads({
    browser: pipe.browser,
    helper,
    folder,
    logger,
    // A frame belongs to the guest that has a part listing it. The search covers all partitions,
    // and a frame of no guest gives undefined.
    ownerOf(frame) {
      for (const { guests: held, rules } of open.values())
        for (const one of held.keys())
          for (const { frames } of one.parts.values()) if (frames.has(frame)) return { one, placeOf: rules.placeOf }
      return undefined
    },
    ownPlaceOf: async (fileName) => placeForOwnDownload?.(fileName),
  })
  const turns = createDeviceTurns(pipe.browser, appOrigin)
  const partitionOf = (name: string) => {
    // Stored at once and not removed here, so rules, identity and scripts outlast the guests. A
    // guest can also be the first to name a partition.
    const partition = open.get(name) ?? createPartition(name, { ...options, begin: downloads.begin, turns })
    open.set(name, partition)
    return partition
  }
  const companion: GuestCompanion = {
    attached: (one, part) => partitionOf(one.partition).attached(one, part),
    permission: (one, ask) => partitionOf(one.partition).permits(one, ask),
  }
  guests.accompany(companion)
  answerDocumentHeaders(bridge, (id) => {
    for (const { guests: held, rules } of open.values()) for (const one of held.keys()) if (one.guest.id === id) return { one, rules }
    return undefined
  })
  return { open: partitionOf }
}

function createPartition(name: string, options: PartitionsOptions & { begin: () => Promise<void>; turns: DeviceTurns }): OwnPartition {
  const { pipe, windows, guests: room, files, logger, begin, turns } = options
  const guests: OwnPartition['guests'] = new Map()
  const eachPart = (work: (part: GuestPart, one: RuledGuest, requests: GuestRequests) => void) => {
    for (const [one, requests] of guests) for (const part of one.parts.values()) work(part, one, requests)
  }
  // The callback reads `rules`, `permissions` and `scripts`, which don't exist yet at this point.
  // It may only run after this function has initialised them.
  const rules = createPartitionRules(logger, () => {
    eachPart((part, _one, requests) => requests.apply(part))
    // The check keeps later rule changes from adding the script to the same pages again.
    if (rules.watched().isPermissionAsked && !scripts.has(permissions.script)) run(permissions.script)
  })
  const certificates = createCertificates(rules, logger)
  // Each loop over this object asks for fresh keys and so sees the guests of that moment. A single
  // `guests.keys()` would be used up after the first loop.
  const permissions = createPermissions({ browser: pipe.browser, rules, turns, guests: { [Symbol.iterator]: () => guests.keys() } })
  // Kept so that pages and frames that attach later get the running scripts too.
  const scripts = new Set<HeldScript>()
  let identity: Identity | undefined

  function run(script: HeldScript) {
    scripts.add(script)
    eachPart((part, one) => hasPage(part) && script.addTo(one, part))
  }
  function identify({ session }: GuestPart) {
    if (!identity) return
    const { userAgent = '', languages, metadata } = identity
    // Languages go out as one list: `['de', 'en']` becomes `de,en`.
    session.tell('Emulation.setUserAgentOverride', {
      userAgent,
      ...(languages && { acceptLanguage: languages.join() }),
      ...(metadata && { userAgentMetadata: metadata }),
    })
  }

  /** Lends a page of the partition. If there is none, it makes a hidden one. */
  async function withPage<Value>(work: (session: Session) => Promise<Value>): Promise<Value> {
    // Guests of one partition share what is stored, so the first one that hasn't crashed will do.
    const [known] = Array.from(guests.keys()).filter(({ guest }) => !guest.state().isCrashed)
    if (known) return work(known.session)
    const window = windows.all().find((each) => each.isOpen())
    if (!window) throw new Error('What pages have stored can only be reached while a window is open')
    const id = `stored-${randomUUID()}`
    // Claimed before the element exists, so that the guest can't arrive before someone waits for
    // it.
    const claimed = room.guests.claim(window, id)
    // Encoding keeps a name such as `a/b` in one segment, as `a%2Fb`.
    const address = `${GUEST_ADDRESS}${encodeURIComponent(id)}/${encodeURIComponent(name)}`
    await window.run(`(() => {
      const frame = document.createElement('controlledframe')
      Object.assign(frame, { partition: ${JSON.stringify(name)}, src: ${JSON.stringify(address)}, hidden: true })
      frame.dataset.guest = ${JSON.stringify(id)}
      frame.style.cssText = 'position:fixed;width:1px;height:1px;opacity:0;pointer-events:none'
      document.body.append(frame)
    })()`)
    const guest = await claimed
    try {
      const own = Array.from(guests.keys()).find((one) => one.guest === guest)
      if (!own) throw new Error('The page is gone')
      // Without `await`, the `finally` block would close the page while the work still runs.
      return await work(own.session)
    } finally {
      await guest.close().catch(() => {}) // The window has closed.
    }
  }

  return {
    name,
    ...rules.handlers,
    ...createStored({ withPage }),
    async download(guest, address) {
      const [, requests] = Array.from(guests).find(([one]) => one.guest === guest) ?? []
      if (!requests) throw new Error('The page is gone')
      // Downloads have to be under way before the navigation that is to become one.
      await begin()
      await requests.download(address)
    },
    endCaptures(addresses, kinds) {
      // Addresses that can't be parsed and those with an opaque origin both end up as `'null'` and
      // are dropped. Two addresses of one origin plus a broken one leave a single origin.
      const origins = addresses.map((address) => URL.parse(files.loadedAddress(address))?.origin ?? 'null')
      return turns.end(
        Array.from(new Set(origins)).filter((origin) => origin !== 'null'),
        kinds,
      )
    },
    setIdentity(next) {
      identity = next
      eachPart(identify)
    },
    guestScript(script) {
      // Once the script is over, it leaves the set, so pages that attach later don't get it.
      const held = createScript(script, { [Symbol.iterator]: () => guests.keys() }, () => void scripts.delete(held))
      run(held)
      return held.running
    },
    rules,
    guests,
    attached(one, part) {
      // Only the guest's own page has the guest's target id. Its entries must exist before the
      // lookups below, which then serve this part and the later ones alike.
      if (part.targetId === one.targetId) {
        const documents = followDocuments(one)
        documentsOf.set(one, documents)
        guests.set(one, createGuestRequests(one, { rules, documents, files, logger }))
        one.news.subscribe('gone', () => void guests.delete(one))
        certificates.follow(one)
      }
      documentsOf.get(one)?.follow(part)
      guests.get(one)?.follow(part)
      identify(part)
      if (!hasPage(part)) return
      for (const script of scripts) script.addTo(one, part)
    },
    async permits(one, ask) {
      // Downloads are answered here: refused while no rule asks about them, otherwise allowed once
      // downloading is set up.
      if (ask.permission !== 'download') return permissions.permits(one, ask)
      if (!rules.watched().isDownloadAsked) return false
      await begin()
      return true
    },
  }
}

/**
 * Held weakly, so an entry needs no clean-up when its guest is gone.
 */
const documentsOf = new WeakMap<RuledGuest, ReturnType<typeof followDocuments>>()
