/** Whether a host has no name to take a first letter from: this computer, or a numeric address. */
export const isNamelessHost = (host: string): boolean =>
  /^(?:localhost|.+\.localhost|.+\.local)$/i.test(host) || /^\d+(?:\.\d+){3}$/.test(host) || host.includes(':') || host.startsWith('[')
