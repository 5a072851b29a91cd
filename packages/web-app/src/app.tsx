import { useEffect } from "preact/hooks";
import { desktop } from "./desktop.ts";
import { t } from "./language.ts";
import { type Route, visit } from "./router.ts";
import { restoreSession, session } from "./session.ts";
import { ListLink, Pending, Plate } from "./views/common.tsx";
import { AuthCallback, SignIn } from "./views/sign-in.tsx";
import { SubmissionView } from "./views/submission.tsx";
import { SubmissionList } from "./views/submission-list.tsx";

export function App() {
  const { route, number } = visit.value;
  const { state } = session.value;

  // The desktop waits for this report. A route counts as shown while its data is still loading.
  useEffect(() => {
    if (state === "checking") return;
    const needsSession = route.view === "list" || route.view === "submission";
    const refusal = needsSession && state !== "signed-in" ? "Not signed in" : undefined;
    const error = route.view === "unknown" ? "Unknown route" : refusal;
    void desktop?.reportNavigation({
      path: location.origin + location.pathname + location.search,
      ok: !error,
      error,
    });
  }, [route, state]);

  return (
    <main>
      <View key={number} route={route} />
    </main>
  );
}

function View({ route }: { route: Route }) {
  if (route.view === "desktop-auth-callback") return <AuthCallback />;
  if (route.view === "desktop-capture-progress")
    return (
      <Plate icon="camera" title={t("capturingTitle")} text={t("capturingText")}>
        <ListLink />
      </Plate>
    );
  if (route.view === "unknown")
    return (
      <Plate icon="warning" title={t("pageNotFound")}>
        <ListLink />
      </Plate>
    );

  // The sign-in replaces the view but keeps the URL, so that the user continues where they wanted to go.
  const current = session.value;
  if (current.state === "signed-out") return <SignIn />;
  if (current.state !== "signed-in")
    return <Pending error={"error" in current && current.error} reload={() => void restoreSession()} />;

  if (route.view === "submission") return <SubmissionView {...route} />;
  return <SubmissionList workspaceId={route.view === "list" ? route.workspaceId : undefined} />;
}
