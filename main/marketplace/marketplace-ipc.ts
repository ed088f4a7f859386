import { MARKETPLACE_INSTALL_PROGRESS_EVENT } from '../../contracts/marketplace/records.ts';
import { type Caller, handle, handleFrom, handleOrReject } from '../ipc/registry.ts';
import { prepareBranchReview } from './branch-review.ts';
import * as catalog from './catalog.ts';
import { generateChangelog } from './changelog.ts';
import { getConfigSnapshot, setConfig } from './config.ts';
import { installRelease } from './install-release.ts';
import * as login from './login.ts';
import { getAppMtime, readIcon } from './outbound.ts';
import { preparePackage } from './prepare-package.ts';
import type { ProgressListener } from './progress.ts';
import { createRelease, decidePublish } from './publish.ts';
import * as records from './publish-records.ts';
import { canPublish } from './publishability.ts';
import { getInstalledLineage, updateSubscription } from './subscriptions.ts';

export function registerMarketplaceIPC(): void {
  handle('marketplace:get-config', getConfigSnapshot);
  handle('marketplace:set-config', setConfig);

  handle('marketplace:list-families', catalog.listFamilies);
  handle('marketplace:publisher-releases', catalog.listPublisherReleases);
  handle('marketplace:get-family', catalog.getFamily);
  handle('marketplace:get-variant-releases', catalog.getVariantReleases);
  handle('marketplace:get-release', catalog.getRelease);
  handle('marketplace:remove-family', catalog.removeFamily);

  handleFrom('marketplace:install', ['shell'], (caller, request) =>
    installRelease(request, progressTo(caller)),
  );
  handleFrom('marketplace:prepare-branch-review', ['shell'], (caller, request) =>
    prepareBranchReview(request, progressTo(caller)),
  );
  handle('marketplace:update-subscription', (subscription) => updateSubscription(subscription));
  handle('marketplace:get-installed-lineage', getInstalledLineage);

  handleOrReject('marketplace:can-publish', canPublish);
  handleOrReject('marketplace:app-mtime', getAppMtime);
  handle('marketplace:read-icon', readIcon);
  handleOrReject('marketplace:generate-changelog', generateChangelog);
  handleOrReject('marketplace:has-unpublished-changes', records.hasUnpublishedChanges);
  handleOrReject('marketplace:get-publish-records', records.getPublishRecords);
  handle('marketplace:save-publish-record', records.savePublishRecord);
  handle('marketplace:delete-publish-record', records.deletePublishRecord);
  handle('marketplace:prepare-package', preparePackage);
  handle('marketplace:publish:decide', (request) => decidePublish(request));
  handle('marketplace:publish:create-release', (payload) => createRelease(payload));

  handle('marketplace:auth:send-code', login.sendCode);
  handle('marketplace:auth:verify', login.verify);
  handle('marketplace:auth:bind-email-send-code', login.sendBindCode);
  handle('marketplace:auth:bind-email-verify', login.verifyBindCode);
  handleOrReject('marketplace:auth:captcha', login.getCaptcha);
  handle('marketplace:auth:send-sms', login.sendSms);
  handle('marketplace:auth:verify-sms', login.verifySms);
  handleOrReject('marketplace:auth:binding-status', login.getBindingStatus);
  handleOrReject('marketplace:auth:check-username', login.checkUsername);
}

function progressTo(caller: Caller): ProgressListener {
  return (progress) => void caller.send(MARKETPLACE_INSTALL_PROGRESS_EVENT, progress);
}
