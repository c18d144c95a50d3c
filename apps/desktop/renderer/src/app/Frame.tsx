import type { AppView, AuthUser, ScheduleDraft } from '@kelvaron/shared'
import { lazy, Suspense, useContext, useEffect, useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import type { Appearance } from '../base/use-appearance.ts'
import { UpdateDialogs } from '../updates/UpdateDialogs.tsx'
import type { UpdateOffers } from '../updates/update-offers.ts'
import { InSight } from '../widgets/Dialog.tsx'
import { FrameView } from '../widgets/FrameView.tsx'
import { nextView } from './frame-rules.ts'
import { Sidebar } from './Sidebar.tsx'
import { useStillTitlebar } from './use-still-titlebar.ts'
import { VIEWS } from './views.ts'
import { WindowButtons } from './WindowButtons.tsx'

const SessionReportDialog = lazy(async () => ({
  default: (await import('../reports/SessionReportDialog.tsx')).SessionReportDialog,
}))

interface FrameProps {
  readonly appearance: Appearance
  readonly user: AuthUser | null
  readonly offers: UpdateOffers
}

/** The main window after the login: rail, title bar and the views. */
export function Frame({ appearance, user, offers }: FrameProps) {
  const [shown, setShown] = useState<AppView>('terminal')
  const [opened, setOpened] = useState<readonly AppView[]>(['terminal'])
  const [titlebar, setTitlebar] = useState<HTMLElement | null>(null)
  const [activeViews, setActiveViews] = useState<readonly AppView[]>([])
  const [deployActive, setDeployActive] = useState(false)
  const [reportedSession, setReportedSession] = useState<string>()
  const [draft, setDraft] = useState<ScheduleDraft | null>(null)
  const isInSight = useContext(InSight)
  useStillTitlebar()

  const choose = (chosen: unknown) => setShown((now) => nextView(now, chosen))
  useBridgeEvent('onNavSwitchTo', choose)
  useBridgeEvent('onDeployActive', (activity) => setDeployActive(activity.count > 0))
  useEffect(() => {
    void callBridge('deployActiveGet').then((activity) => setDeployActive((activity?.count ?? 0) > 0))
  }, [])

  // A view is built when it is first shown and then kept, so that the first one stands at once.
  if (!opened.includes(shown)) setOpened([...opened, shown])
  useEffect(() => {
    const unseen = VIEWS.filter((view) => view.startsUnseen).map(({ id }) => id)
    setOpened((now) => [...now, ...unseen.filter((id) => !now.includes(id))])
  }, [])

  const shownView = VIEWS.find((view) => view.id === shown)
  return (
    <div className="frame" hidden={!isInSight}>
      <Sidebar
        activeView={shown}
        onViewChange={choose}
        openViews={activeViews}
        deployActive={deployActive}
        user={user}
        offers={offers}
      />
      <div className="main">
        <header className={shownView?.manyTools ? 'titlebar titlebar--full' : 'titlebar'}>
          <h1 className="titlebar__title">{shownView?.title}</h1>
          <div className="titlebar__slots" ref={setTitlebar} />
          <WindowButtons />
        </header>
        {VIEWS.filter(({ id, startsAfresh }) => id === shown || (opened.includes(id) && !startsAfresh)).map(
          ({ id, Screen }) => (
            <FrameView key={id} shown={id === shown} titlebar={titlebar}>
              <Screen
                active={isInSight && id === shown}
                user={user}
                appearance={appearance}
                onGoto={setShown}
                onActiveChange={(active) =>
                  setActiveViews((now) => [...now.filter((other) => other !== id), ...(active ? [id] : [])])
                }
                onReport={setReportedSession}
                onConvertToSchedule={(tasks) => {
                  setDraft(tasks)
                  setShown('schedule')
                }}
                draft={draft}
                onDraftConsumed={() => setDraft(null)}
              />
            </FrameView>
          ),
        )}
      </div>
      {reportedSession ? (
        <Suspense>
          <SessionReportDialog
            sessionId={reportedSession}
            onClose={() => setReportedSession(undefined)}
            onGotoStats={() => setShown('report')}
          />
        </Suspense>
      ) : null}
      <UpdateDialogs offers={offers} />
    </div>
  )
}
