import { connect, isIP } from 'node:net'
import { connect as connectSecurely } from 'node:tls'

/**
 * Whether something listens there. A place that doesn't answer within the time counts as empty. `isSecure`: it has to
 * answer in TLS. A firewall lets a connection to a forbidden server come about, and cuts it once it has read the name there.
 */
export function takesConnections(host: string, port: number, timeout: number, isSecure = false): Promise<boolean> {
  return new Promise((resolve) => {
    const place = { host, port, timeout }
    const socket = isSecure
      ? connectSecurely({ ...place, servername: isIP(host) ? '' : host, rejectUnauthorized: false })
      : connect(place)
    const settle = (answer: boolean) => {
      socket.destroy()
      resolve(answer)
    }
    socket.once(isSecure ? 'secureConnect' : 'connect', () => settle(true))
    socket.once('timeout', () => settle(false))
    socket.once('error', () => settle(false))
  })
}
