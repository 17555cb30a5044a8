import { createPublisher } from '@tesselwick/shared/publisher.ts'
import type { Desktop } from '../types/desktop.ts'
import type { AppWindow, Windows } from '../types/windows.ts'
import { createMemoryDrawing, type MemoryDrawing } from './memory-drawing.ts'
import { createMemoryExtensions, type MemoryExtensions } from './memory-extensions.ts'
import { createMemoryGuests, type MemoryGuests } from './memory-guests.ts'
import { createMemoryLaunches, type MemoryLaunches } from './memory-launches.ts'
import { createMemoryOrigin, type MemoryOrigin } from './memory-origin.ts'
import { createMemoryPartitions, type MemoryPartitions } from './memory-partitions.ts'
import { createMemorySystem, type MemorySystem } from './memory-system.ts'
import { createMemoryWindows, type MemoryWindow } from './memory-windows.ts'
import { rethrow } from './rethrow.ts'

export type { MemoryWindow } from './memory-windows.ts'

/** A desktop without a browser, with methods that play the person, the pages and the system. */
type MemoryDesktop = Omit<Desktop, 'windows' | 'origin' | 'capabilities'> & {
  windows: Omit<Windows, 'open' | 'list' | 'inFront'> & {
    open(...options: Parameters<Windows['open']>): Promise<MemoryWindow>
    list(): MemoryWindow[]
    inFront(): MemoryWindow | undefined
    /** A page tries to leave the app. */
    goOutside(address: string, window?: AppWindow): void
  }
  origin: MemoryOrigin
  capabilities: Omit<Desktop['capabilities'], 'guests' | 'partitions' | 'extensions' | 'drawing' | 'system' | 'launches'> & {
    guests: MemoryGuests
    partitions: MemoryPartitions
    extensions: MemoryExtensions
    drawing: MemoryDrawing
    system: MemorySystem
    launches: MemoryLaunches
  }
  /** The browser ends by itself, with every window. */
  end(reason?: string): void
}

/**
 * The desktop with which everything above it is tested. Errors in listeners and handlers reach the test, as uncaught errors if nobody
 * awaits them.
 */
export function createMemoryDesktop(): MemoryDesktop {
  const news = createPublisher<{ gone: { reason: string } }>(rethrow)
  const { windows, bridge, endAll: endWindows } = createMemoryWindows()
  const guests = createMemoryGuests()
  const endAll = () => {
    endWindows()
    guests.endAll()
  }
  return {
    windows,
    bridge,
    origin: createMemoryOrigin(),
    health: {
      processes: async () => [{ pid: process.pid, kind: 'browser', cpuSeconds: 0 }],
      graphics: async () => ({ isAccelerated: false, devices: [], renderer: '', features: {} }),
      processOf: async () => process.pid,
      stackOf: async () => '',
    },
    capabilities: {
      guests,
      partitions: createMemoryPartitions(),
      extensions: createMemoryExtensions(),
      drawing: createMemoryDrawing(),
      system: createMemorySystem(),
      launches: createMemoryLaunches(),
    },
    browser: {
      path: '/memory/browser',
      version: 'Memory/1.0',
      userAgent: 'Memory/1.0',
      pid: process.pid,
      isolated: true,
      pageOrigin: 'isolated-app://memory',
    },
    on: (name, listener) => news.subscribe(name, listener),
    stop: async () => endAll(),
    end(reason = 'The browser has ended.') {
      endAll()
      news.publish('gone', { reason })
    },
  }
}
