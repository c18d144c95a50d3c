/** Where a previewed page finds this script, and the script its messages. */
export const SOCKETS_PATH = '/__pelora/sockets'

/**
 * Runs in previewed pages, in place of their WebSocket: only requests reach the development server from a phone. Without
 * its socket a page reloads itself again and again, or takes no click.
 */
export const PAGE_SOCKET_SCRIPT = `(() => {
  document.currentScript.remove()
  const ask = (query, body) => fetch('${SOCKETS_PATH}?' + new URLSearchParams(query), { method: 'POST', body })
  class PageSocket extends EventTarget {
    readyState = 0
    binaryType = 'blob'
    bufferedAmount = 0
    extensions = ''
    protocol = ''
    url = ''
    onopen = null
    onmessage = null
    onerror = null
    onclose = null
    #opened
    #sent
    constructor(url, protocols = []) {
      super()
      this.url = url.href
      for (const type of ['open', 'message', 'error', 'close']) {
        this.addEventListener(type, (event) => this['on' + type]?.(event))
      }
      this.#opened = ask({ open: url.pathname.slice(1) + url.search, protocols }).then((answer) => answer.json())
      this.#sent = this.#opened
      this.#listen()
    }
    async #listen() {
      let end
      try {
        const { id, protocol } = await this.#opened
        if (this.readyState === 0) {
          this.readyState = 1
          this.protocol = protocol
          this.dispatchEvent(new Event('open'))
        }
        while (!end) {
          const told = await (await ask({ id, listen: '' })).json()
          for (const message of told.messages) this.#tell(message)
          end = told.end
        }
      } catch {
        this.dispatchEvent(new Event('error'))
      }
      this.readyState = 3
      this.dispatchEvent(new CloseEvent('close', { wasClean: !!end, code: 1006, ...end }))
    }
    #tell(message) {
      let data = message
      if (typeof message !== 'string') {
        data = Uint8Array.from(atob(message[0]), (char) => char.charCodeAt(0)).buffer
        if (this.binaryType === 'blob') data = new Blob([data])
      }
      this.dispatchEvent(new MessageEvent('message', { data, origin: location.origin }))
    }
    #send(query, body) {
      this.#sent = Promise.all([this.#opened, this.#sent]).then(([{ id }]) => ask({ id, ...query }, body))
      this.#sent.catch(() => {})
    }
    send(data) {
      if (this.readyState === 0) throw new DOMException('Still connecting', 'InvalidStateError')
      if (this.readyState === 1) this.#send({}, data)
    }
    close() {
      if (this.readyState < 2) this.#send({ close: '' })
      this.readyState = Math.max(this.readyState, 2)
    }
  }
  Object.setPrototypeOf(PageSocket.prototype, WebSocket.prototype)
  window.WebSocket = new Proxy(WebSocket, {
    construct(Native, [address, protocols]) {
      const url = new URL(address, location.href)
      const isOwn = [location.hostname, 'localhost', '127.0.0.1'].includes(url.hostname)
      return isOwn ? new PageSocket(url, protocols) : new Native(address, protocols)
    },
  })
})()`
