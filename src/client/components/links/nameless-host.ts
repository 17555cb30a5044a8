/** Whether a host has no name that a letter could stand for: this computer, or an address of numbers. */
export const isNamelessHost = (host: string): boolean =>
  /^(?:localhost|.+\.localhost|.+\.local)$/i.test(host) || /^\d+(?:\.\d+){3}$/.test(host) || host.includes(':') || host.startsWith('[')
