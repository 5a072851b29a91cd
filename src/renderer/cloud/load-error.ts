// The panel that covers the web view when the web application cannot be loaded.
import type { CloudLoadFailure, ProxyDiagnostics } from "../../shared/contract/index.ts";
import { cloudLoadDisplayUrl } from "../../shared/web-application-urls.ts";
import { dom } from "../core/dom.ts";
import { activeUiMode, state } from "../core/state.ts";
import { translate } from "../core/translate.ts";
import type { TextKey } from "../i18n/tables.ts";

let shown: { failure: CloudLoadFailure; proxy: ProxyDiagnostics | null } | null = null;

export const failedCloudUrl = () => shown?.failure.url;

export async function showCloudLoadError(failure: CloudLoadFailure) {
  const own: typeof shown = { failure, proxy: null };
  shown = own;
  dom.cloudLoadErrorCode.textContent = `${failure.errorDescription || "ERR_FAILED"} (${failure.errorCode})`;
  dom.cloudLoadErrorAddress.textContent = cloudLoadDisplayUrl(failure.url);
  setVisible(true);
  refreshCloudLoadErrorTranslations();
  if (activeUiMode === "cloud") dom.cloudLoadRetryButton.focus();

  const url = failure.url && cloudLoadDisplayUrl(failure.url);
  const result = await OrbelleDesktopAPI.getProxyDiagnostics({ url });
  own.proxy = (result.ok && result.data) || diagnosticsFromSettings();
  refreshCloudLoadErrorTranslations();
}

export function hideCloudLoadError() {
  shown = null;
  setVisible(false);
}

function setVisible(visible: boolean) {
  dom.cloudLoadError.classList.toggle("hidden", !visible);
  // Keeps the browser's own error page out of the tab order.
  dom.cloudWebview.inert = visible;
}

export function refreshCloudLoadErrorTranslations() {
  if (!shown) return;
  const { failure, proxy } = shown;
  dom.cloudLoadErrorHint.textContent = translate(hintFor(failure));
  dom.cloudLoadProxyDetails.classList.toggle("hidden", !proxy?.usingProxy);
  if (proxy?.usingProxy) renderProxyDetails(proxy);
}

function hintFor({ errorCode, errorDescription }: CloudLoadFailure): TextKey {
  if (errorDescription === "ERR_HTTPS_REDIRECT") return "cloudLoadErrorHttpsHint";
  if (/PROXY.*AUTH|AUTH.*PROXY/i.test(errorDescription)) return "cloudLoadErrorProxyAuthHint";
  const certificate = (errorCode >= -299 && errorCode <= -200) || /CERT|SSL|TLS/i.test(errorDescription);
  return certificate ? "cloudLoadErrorCertificateHint" : "cloudLoadErrorNetworkHint";
}

function renderProxyDetails(proxy: ProxyDiagnostics) {
  const endpoint = proxy.configuredUrl ?? "";
  dom.cloudLoadProxyMode.textContent = translate(
    proxy.mode === "manual" ? "cloudLoadProxyModeManual" : "cloudLoadProxyModeSystem",
  );
  dom.cloudLoadProxyEndpointRow.classList.toggle("hidden", !endpoint);
  dom.cloudLoadProxyEndpoint.textContent = endpoint;
  dom.cloudLoadProxyRoute.textContent = proxy.resolvedRoute || translate("cloudLoadProxyRouteUnavailable");
  dom.cloudLoadProxyCredentials.textContent = translate(credentialsText(proxy));
  dom.cloudLoadProxyHint.textContent = translate(
    /^https:\/\//i.test(endpoint) ? "cloudLoadHttpsProxyHint" : "cloudLoadProxyHint",
  );
}

function credentialsText({ usernameConfigured, passwordConfigured }: ProxyDiagnostics): TextKey {
  if (usernameConfigured !== passwordConfigured) return "cloudLoadProxyCredentialsIncomplete";
  return usernameConfigured ? "cloudLoadProxyCredentialsConfigured" : "cloudLoadProxyCredentialsNone";
}

function diagnosticsFromSettings(): ProxyDiagnostics {
  const { proxyMode, proxyUrl, proxyUsername, proxyPasswordConfigured } = state.settings;
  const manual = proxyMode === "manual";
  return {
    mode: proxyMode,
    configuredUrl: manual ? proxyUrl : null,
    usingProxy: manual,
    resolvedRoute: null,
    usernameConfigured: Boolean(proxyUsername),
    passwordConfigured: proxyPasswordConfigured,
    resolutionFailed: true,
  };
}
