#pragma once

#include <memory>
#include <optional>
#include <string>

#include "security/product.h"
#include "security/storage/panel_request.h"

// A movie wants a companion program installed: the panel asks the user, shows the download and has its files
// put in their place. Each script machine derives from it to tell the movie.
class ProductRequest : public PanelRequest {
  public:
    enum Result { kInstalled = 0, kCancelled = 1, kDiskError = 3, kNoPanel = 4, kNoData = 5, kInvalid = 6 };

    ProductRequest(Player& player, SecurityContext& context, Product product)
        : PanelRequest(player, context, Topic::kInstallation), product_(std::move(product)) {}
    ~ProductRequest() override;

    // What the panel shows of the movie's wishes, and where the server keeps the product: letters, digits,
    // "-",
    // "_" and single "/". False: it is no such path.
    void setParameter(std::string text) { parameter_ = std::move(text); }
    bool setPath(std::string path);

    // Queues it for the root movie. False: the administrator forbids it, another one is not done yet, or the
    // user has just refused one.
    static bool add(std::unique_ptr<ProductRequest> request);

  private:
    struct Download;
    class DownloadTarget;
    enum class File { kDescription, kArchive, kDigest };

    virtual void onStatus(int result) = 0;  // a Result, or what else the panel has said

    void describe(Ork1Object& input) override;
    bool answer(Ork1Atom value) override;
    bool isRefusal(Ork1Atom value) override;
    void end();
    void start(Ork1Object& state);
    void showProgress(Ork1Object& state) const;
    Result install() const;
    std::string address(File file) const;
    std::shared_ptr<Download> load(File file);

    const Product product_;
    bool isAdded_ = false;
    std::string parameter_;
    std::optional<std::string> path_;
    std::shared_ptr<Download> archive_, digest_;
};
